/**
 * Shares whether the friends drawer is open among its users.
 */
class FriendsDrawerStore {
  isOpen = $state(false);

  toggle(): void {
    this.isOpen = !this.isOpen;
  }

  close(): void {
    this.isOpen = false;
  }
}

export const friendsDrawerStore = new FriendsDrawerStore();
