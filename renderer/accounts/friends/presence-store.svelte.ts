class PresenceStore {
  isOnline(_profileId: string): boolean {
    return false;
  }
}

export const presenceStore = new PresenceStore();
