/** `ended`: a game ran, and its log is still there. */
export type CardState = 'running' | 'ended' | 'installing' | 'checking' | 'not-installed' | 'ready';
