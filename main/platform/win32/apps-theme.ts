import koffi from 'koffi';

const getValue = koffi
  .load('advapi32.dll')
  .func(
    'int __stdcall RegGetValueW(uintptr_t root, str16 key, str16 name, uint32_t flags, void *type, _Out_ uint32_t *value, _Inout_ uint32_t *size)',
  );

const CURRENT_USER = 0x80000001;
const ONLY_NUMBERS = 0x10;
const PERSONALIZE = String.raw`Software\Microsoft\Windows\CurrentVersion\Themes\Personalize`;

/** Returns false on Windows 8 and older, which have no dark mode. */
export function windowsPrefersDark(): boolean {
  const isLight = [1];
  const size = [4];
  const name = 'AppsUseLightTheme';
  getValue(CURRENT_USER, PERSONALIZE, name, ONLY_NUMBERS, null, isLight, size);
  return isLight[0] === 0;
}
