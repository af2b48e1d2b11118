/** Onde está a imagem de um jogo que a busca da loja não acha pelo nome. */
export interface JogoFamoso {
  steam?: number;
  appStore?: number;
  /** A página do jogo em inglês; a imagem dela é um logotipo. */
  wikipedia?: string;
  /** O nome oficial, quando não é o que se perguntou. */
  nome?: string;
}

/** Pelo nome normalizado. Os últimos são nomes de programas: é o que se sabe de uma janela sem título. */
export const FAMOSOS: ReadonlyMap<string, JogoFamoso> = new Map<string, JogoFamoso>([
  ['league of legends', { appStore: 1480616990 }],
  ['valorant', { wikipedia: 'Valorant' }],
  ['fortnite', { appStore: 6483539426 }],
  ['minecraft', { appStore: 479516143 }],
  ['roblox', { appStore: 431946152 }],
  ['genshin impact', { appStore: 1517783697 }],
  ['honkai star rail', { appStore: 1599719154 }],
  ['zenless zone zero', { appStore: 1606356401 }],
  ['wuthering waves', { appStore: 6475033368 }],
  ['free fire', { appStore: 1300146617 }],
  ['world of warcraft', { wikipedia: 'World_of_Warcraft' }],
  ['hearthstone', { wikipedia: 'Hearthstone' }],
  ['grand theft auto v', { steam: 271590 }],
  ['gta v', { steam: 271590, nome: 'Grand Theft Auto V' }],
  ['fivem', { steam: 271590 }],
  ['counter strike 2', { steam: 730 }],
  ['rocket league', { steam: 252950 }],
  ['overwatch', { steam: 2357570, nome: 'Overwatch 2' }],
  ['overwatch 2', { steam: 2357570 }],
  ['call of duty', { steam: 1938090 }],
  ['rainbow six siege', { steam: 359550, nome: "Tom Clancy's Rainbow Six Siege" }],
  ['tom clancy s rainbow six siege', { steam: 359550 }],
  ['deadlock', { steam: 1422450 }],
  ['bg3', { steam: 1086940, nome: "Baldur's Gate 3" }],
  ['bg3 dx11', { steam: 1086940, nome: "Baldur's Gate 3" }],
  ['witcher3', { steam: 292030, nome: 'The Witcher 3: Wild Hunt' }],
  ['sekiro', { steam: 814380, nome: 'Sekiro: Shadows Die Twice' }],
  ['nightreign', { steam: 2622380, nome: 'ELDEN RING NIGHTREIGN' }],
  ['rustclient', { steam: 252490, nome: 'Rust' }],
  ['dayz x64', { steam: 221100, nome: 'DayZ' }],
  ['arma3 x64', { steam: 107410, nome: 'Arma 3' }],
  ['sotgame', { steam: 1172620, nome: 'Sea of Thieves' }],
  ['eurotrucks2', { steam: 227300, nome: 'Euro Truck Simulator 2' }],
  ['amtrucks', { steam: 270880, nome: 'American Truck Simulator' }],
  ['rimworldwin64', { steam: 294100, nome: 'RimWorld' }],
  ['warframe x64', { steam: 230410, nome: 'Warframe' }],
  ['pathofexile x64', { steam: 238960, nome: 'Path of Exile' }],
  ['pathofexilesteam', { steam: 238960, nome: 'Path of Exile' }],
  ['fallguys client', { steam: 1097150, nome: 'Fall Guys' }],
]);
