/** Content for "tiny-game.json": the game crashes until its loading screen is switched off. */
export const LOADING_SCREEN_CRASH = JSON.stringify({
  lines: [
    '[main/INFO]: Loading Minecraft',
    '[main/ERROR]: No window. See https://neoforged.net/meta/displayerrors',
  ],
  exitCode: 1,
  curedBy: { file: 'config/fml.toml', text: 'earlyWindowControl = false' },
});
