import { execFileSync } from 'node:child_process';
import { TextDecoder } from 'node:util';
import { errorMessage } from './errors.ts';
import { createLogger } from './log.ts';
import { platformInfo } from './platform-info.ts';
import { service } from './service.ts';
import { windowsProgram } from './windows-program.ts';

const log = createLogger('System');

/** The names of the Windows code pages that don't follow the pattern `windows-1252`, by number. */
const CODE_PAGES: Record<string, string> = {
  '932': 'shift_jis',
  '936': 'gbk',
  '949': 'euc-kr',
  '950': 'big5',
  '65001': 'utf-8',
};

/**
 * Returns the decoder for programs that write in the system's old encoding instead of UTF-8: on
 * Windows, Java does up to version 17.
 */
export const getSystemDecoder = service(() =>
  platformInfo.isWindows ? decoderOf(readCodePage()) : new TextDecoder(),
);

export function decoderOf(codePage: string): TextDecoder {
  try {
    return new TextDecoder(CODE_PAGES[codePage] ?? `windows-${codePage}`);
  } catch {
    // A rare code page that the runtime doesn't know. Most of its text is ASCII, the same as in UTF-8.
    return new TextDecoder();
  }
}

function readCodePage(): string {
  const key = String.raw`HKLM\SYSTEM\CurrentControlSet\Control\Nls\CodePage`;
  try {
    const output = execFileSync(windowsProgram('reg.exe'), ['query', key, '/v', 'ACP'], {
      encoding: 'latin1',
      windowsHide: true,
    });
    return /REG_SZ\s+(\d+)/.exec(output)![1]!;
  } catch (error) {
    log.warn('The code page of the system is unknown:', errorMessage(error));
    return '1252';
  }
}
