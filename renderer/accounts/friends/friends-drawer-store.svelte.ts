class FriendsDrawerStore {
  isOpen = $state(false);

  toggle(): void {
    this.isOpen = !this.isOpen;
  }

  open(): void {
    this.isOpen = true;
  }

  close(): void {
    this.isOpen = false;
  }
}

export const friendsDrawerStore = new FriendsDrawerStore();
