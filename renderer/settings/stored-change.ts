/**
 * Turns a pending change into true or false, and logs a rejection instead of passing it on.
 */
export async function isStored(change: Promise<void>): Promise<boolean> {
  try {
    await change;
    return true;
  } catch (error) {
    console.error('A setting was not stored:', error);
    return false;
  }
}
