/** Desktop notices about installations that ended. */
class InstallNotifier {
  /** Answers the function that ends it. */
  initializeListeners(): () => void {
    return () => {};
  }
}

export const installNotifier = new InstallNotifier();
