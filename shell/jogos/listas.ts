/** Nomes de programas, como o Windows os escreve: em minúsculas e sem `.exe`. */
const programas = (nomes: string): ReadonlySet<string> => new Set(nomes.trim().split(/,\s+/));

/** Nunca são jogos, nem em tela cheia: navegadores, o próprio Windows, vídeo e música, conversa e trabalho, lançadores. */
export const NUNCA = programas(`
  chrome, msedge, firefox, opera, brave, vivaldi, iexplore, arc, yandex, waterfox, librewolf, thorium, chromium,
  msedgewebview2,

  explorer, applicationframehost, systemsettings, textinputhost, searchhost, searchapp, shellexperiencehost,
  startmenuexperiencehost, lockapp, taskmgr, mmc, control, notepad, mspaint, snippingtool, screenclippinghost,
  photos, microsoft.photos, cmd, powershell, pwsh, windowsterminal, openconsole, conhost, mstsc, magnify, gamebar,
  xboxpcapp, xboxapp,

  vlc, mpc-hc, mpc-hc64, mpc-be, mpc-be64, potplayer, potplayermini, potplayermini64, wmplayer, video.ui,
  microsoft.media.player, mpv, kmplayer, spotify, netflix, primevideo, disneyplus, itunes, deezer, tidal, obs64,
  obs32, obs, streamlabs obs, streamlabs desktop, xsplit.core, twitch, stremio, plex, kodi, jellyfin,

  discord, discordptb, discordcanary, quorbel, slack, teams, ms-teams, zoom, skype, whatsapp, telegram, signal,
  winword, excel, powerpnt, outlook, onenote, acrord32, acrobat, sumatrapdf, code, cursor, devenv, idea64, pycharm64,
  webstorm64, rider64, studio64, notepad++, sublime_text, photoshop, illustrator, afterfx, adobe premiere pro,
  resolve, blender, unity, unity hub, unrealeditor, ue4editor, godot, obsidian, notion, figma, anydesk, teamviewer,
  vmware, virtualboxvm, wallpaper32, wallpaper64, lively,

  steam, steamwebhelper, epicgameslauncher, epicwebhelper, eadesktop, origin, battle.net, riotclientux,
  riotclientservices, riotclientuxrender, upc, ubisoftconnect, galaxyclient, playnite.desktopapp,
  playnite.fullscreenapp, heroicgameslauncher, rockstarlauncher, launcher, amazon games ui, nvidia app, nvidia share,
  geforce experience, radeonsoftware`);

/** Jogos que moram fora das pastas das lojas. */
export const JOGOS_CONHECIDOS = programas(`
  league of legends, leagueclientux, leagueclient, valorant, valorant-win64-shipping, robloxplayerbeta,
  minecraft.windows, overwatch, wow, wowclassic, hearthstone, diablo iv, diablo iii64, starcraft ii, sc2_x64, cod,
  modernwarfare, blackops6, gta5, gtavlauncher, playgta5, rdr2, r5apex, cs2, csgo, dota2, tslgame, fortniteclient,
  rocketleague, eldenring, destiny2, rainbowsix, rainbowsix_vulkan, fc25, fc24, fifa23, eafc25, eafc24, warframe.x64,
  pathofexile, pathofexile_x64, pathofexilesteam, lostark, genshinimpact, zenlesszonezero, starrail, wutheringwaves,
  bf2042, bf1, bfv, tarkov, escapefromtarkov, deadbydaylight, fallguys_client, thefinals, marvel-win64-shipping,
  fivem, fivem_gtaprocess, gta_sa, gta-sa, samp, hl2, left4dead2, terraria, stardew valley, among us, brawlhalla,
  smite, paladins, osu!, project8, deadlock, rustclient, dayz_x64, arma3_x64, sotgame, cyberpunk2077, witcher3, bg3,
  bg3_dx11, sekiro, darksoulsiii, nightreign, monsterhunterwilds, monsterhunterworld, forzahorizon5, forzahorizon4,
  eurotrucks2, amtrucks, factorio, rimworldwin64, hollow_knight, ffxiv_dx11, gw2-64, newworld, albiononline,
  metin2client, growtopia, tibia, pointblank, crossfire, grandchase, helldivers2, blackopscoldwar, splitgate,
  xdefiant, narakabladepoint, arenabreakout, lineage2`);

/** Onde as lojas instalam os jogos. */
export const PASTAS_DE_JOGO = [
  '\\steamapps\\common\\',
  '\\epic games\\',
  '\\riot games\\',
  '\\gog galaxy\\games\\',
  '\\gog games\\',
  '\\xboxgames\\',
  '\\ea games\\',
  '\\origin games\\',
  '\\ubisoft game launcher\\games\\',
  '\\rockstar games\\',
  '\\amazon games\\library\\',
  '\\games\\',
];

/** Dentro daquelas, o que não é jogo. */
export const PASTAS_DE_LAUNCHER = [
  '\\epic games\\launcher\\',
  '\\riot games\\riot client\\',
  '\\rockstar games\\launcher\\',
  '\\steamapps\\common\\steamvr\\',
  '\\steamapps\\common\\wallpaper_engine\\',
  '\\steamapps\\common\\steamworks shared\\',
];

/** As classes de janela dos motores de jogos. */
export const CLASSES_DE_JOGO: ReadonlySet<string> = new Set([
  'riotwindowclass',
  'unrealwindow',
  'unitywndclass',
  'valve001',
  'cryengine',
  'launchunrealuwindowsclient',
]);

/** Como as pessoas chamam cada jogo, pelo nome do programa. */
export const NOMES_BONITOS: ReadonlyMap<string, string> = new Map([
  ['league of legends', 'League of Legends'],
  ['leagueclientux', 'League of Legends'],
  ['leagueclient', 'League of Legends'],
  ['valorant-win64-shipping', 'VALORANT'],
  ['valorant', 'VALORANT'],
  ['r5apex', 'Apex Legends'],
  ['tslgame', 'PUBG: BATTLEGROUNDS'],
  ['fortniteclient-win64-shipping', 'Fortnite'],
  ['cs2', 'Counter-Strike 2'],
  ['dota2', 'Dota 2'],
  ['gta5', 'Grand Theft Auto V'],
  ['playgta5', 'Grand Theft Auto V'],
  ['robloxplayerbeta', 'Roblox'],
  ['fivem', 'FiveM'],
  ['fivem_gtaprocess', 'FiveM'],
  ['rocketleague', 'Rocket League'],
  ['marvel-win64-shipping', 'Marvel Rivals'],
  ['project8', 'Deadlock'],
]);

/** Os arquivos que só jogos carregam: plataformas de jogos, motores, proteção contra trapaça, física, imagem e som. */
export const DLLS_DE_JOGO = new RegExp(
  `^(?:${[
    'steam_api(?:64)?',
    'gameoverlayrenderer(?:64)?',
    'unityplayer',
    'gameassembly',
    'eossdk-win(?:32|64)-shipping',
    'galaxy(?:64)?',
    'discord_game_sdk',
    'easyanticheat(?:_x64|_eos)?',
    'beclient(?:_x64)?',
    'physx.*',
    'nvngx_dlssg?',
    'libxess',
    'amd_fidelityfx_dx12',
    'bink2?w(?:32|64)',
    'fmod(?:studio|_event)?(?:64)?',
    'aksoundengine.*',
    'lwjgl(?:64|_opengl)?',
    'xinput1_3',
    'd3dx(?:9|11)_\\d+',
  ].join('|')})\\.dll$`,
);
