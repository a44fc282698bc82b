/** Where a Minecraft server listens when its address names no port. */
export const DEFAULT_SERVER_PORT = 25565;
