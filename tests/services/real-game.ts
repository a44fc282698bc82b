/**
 * A class that any Java from version 8 on can run, in place of the game's own:
 *
 *   package net.minecraft.client.main;
 *   public class Main {
 *     public static void main(String[] args) {
 *       System.out.println("Started at " + System.currentTimeMillis());
 *       for (String arg : args) System.out.println(arg);
 *     }
 *   }
 */
export const REAL_GAME_CLASS = Buffer.from(
  `
    yv66vgAAADQALwoAAgADBwAEDAAFAAYBABBqYXZhL2xhbmcvT2JqZWN0AQAGPGluaXQ+AQADKClWCQAIAAkHAAoMAAsADAEA
    EGphdmEvbGFuZy9TeXN0ZW0BAANvdXQBABVMamF2YS9pby9QcmludFN0cmVhbTsHAA4BABdqYXZhL2xhbmcvU3RyaW5nQnVp
    bGRlcgoADQADCAARAQALU3RhcnRlZCBhdCAKAA0AEwwAFAAVAQAGYXBwZW5kAQAtKExqYXZhL2xhbmcvU3RyaW5nOylMamF2
    YS9sYW5nL1N0cmluZ0J1aWxkZXI7CgAIABcMABgAGQEAEWN1cnJlbnRUaW1lTWlsbGlzAQADKClKCgANABsMABQAHAEAHChK
    KUxqYXZhL2xhbmcvU3RyaW5nQnVpbGRlcjsKAA0AHgwAHwAgAQAIdG9TdHJpbmcBABQoKUxqYXZhL2xhbmcvU3RyaW5nOwoA
    IgAjBwAkDAAlACYBABNqYXZhL2lvL1ByaW50U3RyZWFtAQAHcHJpbnRsbgEAFShMamF2YS9sYW5nL1N0cmluZzspVgcAKAEA
    Hm5ldC9taW5lY3JhZnQvY2xpZW50L21haW4vTWFpbgEABENvZGUBAARtYWluAQAWKFtMamF2YS9sYW5nL1N0cmluZzspVgEA
    DVN0YWNrTWFwVGFibGUHAC4BABNbTGphdmEvbGFuZy9TdHJpbmc7ACEAJwACAAAAAAACAAEABQAGAAEAKQAAABEAAQABAAAA
    BSq3AAGxAAAAAAAJACoAKwABACkAAABaAAQABQAAADuyAAe7AA1ZtwAPEhC2ABK4ABa2ABq2AB22ACEqTCu+PQM+HRyiABYr
    HTI6BLIABxkEtgAhhAMBp//rsQAAAAEALAAAAA0AAv4AIgcALQEB+AAXAAA=
  `,
  'base64',
);

/** The path of the class in the game's jar. */
export const REAL_GAME_FILE = 'net/minecraft/client/main/Main.class';
