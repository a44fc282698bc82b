/**
 * The key bindings that each version of the game has, as text tables. Versions are in the order of
 * their release.
 */
export const VERSIONS = wordsOf(`
  b1.0 b1.0_01 b1.0.2 b1.1_01 b1.1_02 b1.2 b1.2_01 b1.2_02 b1.3b b1.3_01 b1.4 b1.4_01 b1.5
  b1.5_01 b1.6 b1.6.1 b1.6.2 b1.6.3 b1.6.4 b1.6.5 b1.6.6 b1.7 b1.7.2 b1.7.3 b1.8 b1.8.1 1.0 1.1
  1.2.1 1.2.2 1.2.3 1.2.4 1.2.5 1.3.1 1.3.2 1.4.2 1.4.4 1.4.5 1.4.6 1.4.7 1.5.1 1.5.2 1.6.1
  1.6.2 1.6.4 1.7.2 1.7.3 1.7.4 1.7.5 1.7.6 1.7.7 1.7.8 1.7.9 1.7.10 1.8 1.8.1 1.8.2 1.8.3 1.8.4
  1.8.5 1.8.6 1.8.7 1.8.8 1.8.9 1.9 1.9.1 1.9.2 1.9.3 1.9.4 1.10 1.10.1 1.10.2 1.11 1.11.1
  1.11.2 1.12 1.12.1 1.12.2 1.13 1.13.1 1.13.2 1.14 1.14.1 1.14.2 1.14.3 1.14.4 1.15 1.15.1
  1.15.2 1.16 1.16.1 1.16.2 1.16.3 1.16.4 1.16.5 1.17 1.17.1 1.18 1.18.1 1.18.2 1.19 1.19.1
  1.19.2 1.19.3 1.19.4 1.20 1.20.1 1.20.2 1.20.3 1.20.4 1.20.5 1.20.6 1.21 1.21.1 1.21.2 1.21.3
  1.21.4 1.21.5 1.21.6 1.21.7 1.21.8 1.21.9 1.21.10 1.21.11 26.1 26.1.1 26.1.2 26.2
`);

/** From this version on, "options.txt" names keys; before, it holds their numbers. */
export const FIRST_WITH_NAMED_KEYS = '1.13';

/** A version, and the order in which the game shows its categories from that version on. */
export const CATEGORY_ORDERS = rowsOf(`
  b1.0 unnamed
  1.7.2 movement inventory gameplay multiplayer misc
  1.7.3 movement inventory gameplay multiplayer misc stream
  1.9 movement inventory gameplay multiplayer misc
  1.12 movement gameplay inventory creative multiplayer ui misc
  1.21.9 movement misc multiplayer gameplay inventory creative spectator
  1.21.11 movement misc multiplayer gameplay inventory creative spectator debug
`);

/** A binding, its usual key, its category, and the first and last version with these values. */
export const BINDINGS = rowsOf(`
  key.forward key.keyboard.w unnamed b1.0 1.6.4
  key.left key.keyboard.a unnamed b1.0 1.6.4
  key.back key.keyboard.s unnamed b1.0 1.6.4
  key.right key.keyboard.d unnamed b1.0 1.6.4
  key.jump key.keyboard.space unnamed b1.0 1.6.4
  key.inventory key.keyboard.i unnamed b1.0 b1.3_01
  key.inventory key.keyboard.e unnamed b1.4 1.6.4
  key.drop key.keyboard.q unnamed b1.0 1.6.4
  key.chat key.keyboard.t unnamed b1.0 1.6.4
  key.fog key.keyboard.f unnamed b1.0 b1.7.3
  key.sneak key.keyboard.left.shift unnamed b1.0 1.6.4
  key.attack key.mouse.left unnamed b1.8 1.6.4
  key.use key.mouse.right unnamed b1.8 1.6.4
  key.playerlist key.keyboard.tab unnamed b1.8 1.6.4
  key.pickItem key.mouse.middle unnamed b1.8 1.6.4
  key.command key.keyboard.slash unnamed 1.3.1 1.6.4
  key.forward key.keyboard.w movement 1.7.2 26.2
  key.left key.keyboard.a movement 1.7.2 26.2
  key.back key.keyboard.s movement 1.7.2 26.2
  key.right key.keyboard.d movement 1.7.2 26.2
  key.jump key.keyboard.space movement 1.7.2 26.2
  key.sneak key.keyboard.left.shift movement 1.7.2 26.2
  key.sprint key.keyboard.left.control movement 1.8.1 26.2
  key.inventory key.keyboard.e inventory 1.7.2 26.2
  key.swapOffhand key.keyboard.f inventory 1.16 26.2
  key.swapHands key.keyboard.f inventory 1.9 1.15.2
  key.drop key.keyboard.q inventory 1.9 26.2
  key.hotbar.1 key.keyboard.1 inventory 1.7.2 26.2
  key.hotbar.2 key.keyboard.2 inventory 1.7.2 26.2
  key.hotbar.3 key.keyboard.3 inventory 1.7.2 26.2
  key.hotbar.4 key.keyboard.4 inventory 1.7.2 26.2
  key.hotbar.5 key.keyboard.5 inventory 1.7.2 26.2
  key.hotbar.6 key.keyboard.6 inventory 1.7.2 26.2
  key.hotbar.7 key.keyboard.7 inventory 1.7.2 26.2
  key.hotbar.8 key.keyboard.8 inventory 1.7.2 26.2
  key.hotbar.9 key.keyboard.9 inventory 1.7.2 26.2
  key.use key.mouse.right gameplay 1.7.2 26.2
  key.drop key.keyboard.q gameplay 1.7.2 1.8.9
  key.attack key.mouse.left gameplay 1.7.2 26.2
  key.pickItem key.mouse.middle gameplay 1.7.2 26.2
  key.sprint key.keyboard.left.control gameplay 1.7.2 1.8
  key.chat key.keyboard.t multiplayer 1.7.2 26.2
  key.playerlist key.keyboard.tab multiplayer 1.7.2 26.2
  key.command key.keyboard.slash multiplayer 1.7.2 26.2
  key.friends key.keyboard.o multiplayer 26.2 26.2
  key.socialInteractions key.keyboard.p multiplayer 1.16.4 26.2
  key.screenshot key.keyboard.f2 misc 1.7.2 26.2
  key.togglePerspective key.keyboard.f5 misc 1.7.2 26.2
  key.smoothCamera key.keyboard.unknown misc 1.7.2 26.2
  key.fullscreen key.keyboard.f11 misc 1.7.3 26.2
  key.spectatorOutlines key.keyboard.unknown misc 1.8 26.2
  key.advancements key.keyboard.l misc 1.12 26.2
  key.quickActions key.keyboard.g misc 1.21.6 26.2
  key.toggleGui key.keyboard.f1 misc 1.21.11 26.2
  key.toggleSpectatorShaderEffects key.keyboard.f4 misc 1.21.11 26.2
  key.streamStartStop key.keyboard.f6 stream 1.7.3 1.8.9
  key.streamPauseUnpause key.keyboard.f7 stream 1.7.3 1.8.9
  key.streamCommercial key.keyboard.unknown stream 1.7.3 1.8.9
  key.streamToggleMic key.keyboard.unknown stream 1.7.3 1.8.9
  key.saveToolbarActivator key.keyboard.c creative 1.12 26.2
  key.loadToolbarActivator key.keyboard.x creative 1.12 26.2
  key.spectatorHotbar key.mouse.middle spectator 1.21.9 26.2
  key.debug.overlay key.keyboard.f3 debug 1.21.11 26.2
  key.debug.modifier key.keyboard.f3 debug 1.21.11 26.2
  key.debug.crash key.keyboard.c debug 1.21.11 26.2
  key.debug.reloadChunk key.keyboard.a debug 1.21.11 26.2
  key.debug.showHitboxes key.keyboard.b debug 1.21.11 26.2
  key.debug.clearChat key.keyboard.d debug 1.21.11 26.2
  key.debug.showChunkBorders key.keyboard.g debug 1.21.11 26.2
  key.debug.showAdvancedTooltips key.keyboard.h debug 1.21.11 26.2
  key.debug.copyRecreateCommand key.keyboard.i debug 1.21.11 26.2
  key.debug.spectate key.keyboard.n debug 1.21.11 26.2
  key.debug.switchGameMode key.keyboard.f4 debug 1.21.11 26.2
  key.debug.debugOptions key.keyboard.f6 debug 1.21.11 26.2
  key.debug.focusPause key.keyboard.p debug 1.21.11 26.2
  key.debug.dumpDynamicTextures key.keyboard.s debug 1.21.11 26.2
  key.debug.reloadResourcePacks key.keyboard.t debug 1.21.11 26.2
  key.debug.profiling key.keyboard.l debug 1.21.11 26.2
  key.debug.copyLocation key.keyboard.c debug 1.21.11 26.2
  key.debug.dumpVersion key.keyboard.v debug 1.21.11 26.2
  key.debug.profilingChart key.keyboard.1 debug 1.21.11 26.2
  key.debug.fpsCharts key.keyboard.2 debug 1.21.11 26.2
  key.debug.networkCharts key.keyboard.3 debug 1.21.11 26.2
  key.debug.lightmapTexture key.keyboard.4 debug 26.1 26.2
`);

/** A key, its number since 1.13, and its number in older versions, if they know the key. */
export const KEYS = rowsOf(`
  key.keyboard.0 48 11
  key.keyboard.1 49 2
  key.keyboard.2 50 3
  key.keyboard.3 51 4
  key.keyboard.4 52 5
  key.keyboard.5 53 6
  key.keyboard.6 54 7
  key.keyboard.7 55 8
  key.keyboard.8 56 9
  key.keyboard.9 57 10
  key.keyboard.a 65 30
  key.keyboard.apostrophe 39 40
  key.keyboard.b 66 48
  key.keyboard.backslash 92 43
  key.keyboard.backspace 259 14
  key.keyboard.c 67 46
  key.keyboard.caps.lock 280 58
  key.keyboard.comma 44 51
  key.keyboard.d 68 32
  key.keyboard.delete 261 211
  key.keyboard.down 264 208
  key.keyboard.e 69 18
  key.keyboard.end 269 207
  key.keyboard.enter 257 28
  key.keyboard.equal 61 13
  key.keyboard.escape 256 1
  key.keyboard.f 70 33
  key.keyboard.f1 290 59
  key.keyboard.f10 299 68
  key.keyboard.f11 300 87
  key.keyboard.f12 301 88
  key.keyboard.f13 302 100
  key.keyboard.f14 303 101
  key.keyboard.f15 304 102
  key.keyboard.f16 305 103
  key.keyboard.f17 306 104
  key.keyboard.f18 307 105
  key.keyboard.f19 308 113
  key.keyboard.f2 291 60
  key.keyboard.f20 309
  key.keyboard.f21 310
  key.keyboard.f22 311
  key.keyboard.f23 312
  key.keyboard.f24 313
  key.keyboard.f25 314
  key.keyboard.f3 292 61
  key.keyboard.f4 293 62
  key.keyboard.f5 294 63
  key.keyboard.f6 295 64
  key.keyboard.f7 296 65
  key.keyboard.f8 297 66
  key.keyboard.f9 298 67
  key.keyboard.g 71 34
  key.keyboard.grave.accent 96 41
  key.keyboard.h 72 35
  key.keyboard.home 268 199
  key.keyboard.i 73 23
  key.keyboard.insert 260 210
  key.keyboard.j 74 36
  key.keyboard.k 75 37
  key.keyboard.keypad.0 320 82
  key.keyboard.keypad.1 321 79
  key.keyboard.keypad.2 322 80
  key.keyboard.keypad.3 323 81
  key.keyboard.keypad.4 324 75
  key.keyboard.keypad.5 325 76
  key.keyboard.keypad.6 326 77
  key.keyboard.keypad.7 327 71
  key.keyboard.keypad.8 328 72
  key.keyboard.keypad.9 329 73
  key.keyboard.keypad.add 334 78
  key.keyboard.keypad.decimal 330 83
  key.keyboard.keypad.divide 331 181
  key.keyboard.keypad.enter 335 156
  key.keyboard.keypad.equal 336 141
  key.keyboard.keypad.multiply 332 55
  key.keyboard.keypad.subtract 333 74
  key.keyboard.l 76 38
  key.keyboard.left 263 203
  key.keyboard.left.alt 342 56
  key.keyboard.left.bracket 91 26
  key.keyboard.left.control 341 29
  key.keyboard.left.shift 340 42
  key.keyboard.left.win 343
  key.keyboard.m 77 50
  key.keyboard.menu 348 221
  key.keyboard.minus 45 12
  key.keyboard.n 78 49
  key.keyboard.num.lock 282 69
  key.keyboard.o 79 24
  key.keyboard.p 80 25
  key.keyboard.page.down 267 209
  key.keyboard.page.up 266 201
  key.keyboard.pause 284 197
  key.keyboard.period 46 52
  key.keyboard.print.screen 283 183
  key.keyboard.q 81 16
  key.keyboard.r 82 19
  key.keyboard.right 262 205
  key.keyboard.right.alt 346 184
  key.keyboard.right.bracket 93 27
  key.keyboard.right.control 345 157
  key.keyboard.right.shift 344 54
  key.keyboard.right.win 347
  key.keyboard.s 83 31
  key.keyboard.scroll.lock 281 70
  key.keyboard.semicolon 59 39
  key.keyboard.slash 47 53
  key.keyboard.space 32 57
  key.keyboard.t 84 20
  key.keyboard.tab 258 15
  key.keyboard.u 85 22
  key.keyboard.unknown -1 0
  key.keyboard.up 265 200
  key.keyboard.v 86 47
  key.keyboard.w 87 17
  key.keyboard.world.1 161
  key.keyboard.world.2 162
  key.keyboard.x 88 45
  key.keyboard.y 89 21
  key.keyboard.z 90 44
  key.mouse.4 3 -97
  key.mouse.5 4 -96
  key.mouse.6 5 -95
  key.mouse.7 6 -94
  key.mouse.8 7 -93
  key.mouse.left 0 -100
  key.mouse.middle 2 -98
  key.mouse.right 1 -99
`);

/**
 * Turns a table into one array of strings per line, so readers convert numbers themselves. Columns
 * are known by position alone, and only the last may be left out: "key.keyboard.f20 309" gives two
 * words, so GAME_KEYS reads an undefined legacyCode and omits it, while "key.keyboard.f19 308 113"
 * gives 113. The tables above call this while the module loads, which works because function
 * declarations are hoisted; as a const arrow function down here it would throw. Rows of
 * CATEGORY_ORDERS must stay in release order, since profileOf takes the last one that has begun.
 */
function rowsOf(table: string): string[][] {
  // The outer trim drops the line breaks next to the backticks. Without it each table would begin
  // and end with a row [''], and CATEGORY_ORDERS would break: indexOf('') is -1, which counts as
  // begun for every version, so findLast would pick that last row and no version would have
  // categories. A blank line inside a table isn't removed and becomes such a row too. As map also
  // passes the row's index, wordsOf must not gain an optional second parameter without a change
  // here.
  return table.trim().split('\n').map(wordsOf);
}

/**
 * Splits a row into its columns, and also the whole of VERSIONS, whose line breaks are just more
 * space between ids. The resulting positions are the only order of versions: as text, "1.10" would
 * sort before "1.9". For 1.12.2, key.drop in gameplay is left out because its last version, 1.8.9,
 * stands earlier, and the row in inventory, 1.9 to 26.2, is used. A version appended after 26.2
 * has no bindings until rows name it as their last version; one that isn't listed is matched by
 * its release date instead.
 */
function wordsOf(text: string): string[] {
  // Each row needs its own trim, since the one in rowsOf leaves the indentation of every line but
  // the first. A leading space would yield an empty first word and shift the columns, so the id
  // would be '' and the default key would hold the id. In VERSIONS, the line breaks at both ends
  // would add two empty ids, 130 instead of 128. Splitting at any run of white space lets columns
  // be aligned freely, but no value can contain a space. Empty text gives [''], not an empty
  // array.
  return text.trim().split(/\s+/);
}
