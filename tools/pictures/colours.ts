/** Mixes two colours, both as `#rrggbb`. `fraction` is the share of `to`, from 0 to 1. */
export function mix(from: string, to: string, fraction: number): string {
  const channels = (colour: string) => {
    const value = Number.parseInt(colour.slice(1), 16);
    return [value >> 16, (value >> 8) & 255, value & 255];
  };
  const target = channels(to);
  const mixed = channels(from).map((channel, index) =>
    Math.round(channel + (target[index]! - channel) * fraction),
  );
  return `#${mixed.map((channel) => channel.toString(16).padStart(2, '0')).join('')}`;
}

/** Returns a number from 0 to 1, always the same one for the same `x` and `y`. */
export function noise(x: number, y: number): number {
  const value = Math.sin(x * 127.1 + y * 311.7) * 43_758.5453;
  return value - Math.floor(value);
}
