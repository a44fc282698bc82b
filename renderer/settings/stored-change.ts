/** Returns whether a setting was stored; otherwise its store takes the change back. */
export async function isStored(change: Promise<void>): Promise<boolean> {
  try {
    await change;
    return true;
  } catch (error) {
    console.error('A setting was not stored:', error);
    return false;
  }
}
