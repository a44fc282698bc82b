export async function systemColorScheme(): Promise<'light' | 'dark'> {
  return 'dark';
}
