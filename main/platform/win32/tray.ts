import type { ChildProcess } from 'node:child_process';
import { createInterface } from 'node:readline';
import { pauseThread } from '../../base/clock.ts';
import { createLogger } from '../../base/log.ts';
import type { Notice, Shell, Tray } from '../platform.ts';
import { startPowerShell } from './powershell.ts';

const log = createLogger('Windows/Tray');

/** Between two looks at the input. */
const LOOK_MS = 100;

/**
 * Shows the icon and its notices until it reads an empty line or its input ends. It prints a line
 * for each thing that happens, and reads one notice from each line as Base64 of its JSON.
 */
const SCRIPT = `
$icon = New-Object System.Windows.Forms.NotifyIcon
$picture = New-Object System.Drawing.Bitmap $in.iconFile
$small = New-Object System.Drawing.Bitmap $picture, 32, 32
$icon.Icon = [System.Drawing.Icon]::FromHandle($small.GetHicon())
$icon.Text = $in.tooltip
$menu = New-Object System.Windows.Forms.ContextMenuStrip
foreach ($item in $in.menu) {
  if ($item.label -eq $null) { [void]$menu.Items.Add('-'); continue }
  $entry = $menu.Items.Add($item.label)
  $entry.Tag = $item.index
  $entry.add_Click({ param($source) [Console]::WriteLine("menu " + $source.Tag) })
}
$icon.ContextMenuStrip = $menu
$icon.add_MouseClick({ param($source, $click)
  if ($click.Button -eq 'Left') { [Console]::WriteLine('click') }
})
$icon.add_BalloonTipClicked({ [Console]::WriteLine('notice') })
$icon.Visible = $true
[Console]::WriteLine('shown')

$reader = New-Object System.IO.StreamReader ([Console]::OpenStandardInput())
$script:line = $reader.ReadLineAsync()
$timer = New-Object System.Windows.Forms.Timer -Property @{ Interval = ${LOOK_MS} }
$timer.add_Tick({
  if (-not $script:line.IsCompleted) { return }
  $text = $script:line.Result
  if (-not $text) { $icon.Visible = $false; [System.Windows.Forms.Application]::Exit(); return }
  $json = [System.Text.Encoding]::UTF8.GetString([Convert]::FromBase64String($text))
  $notice = $json | ConvertFrom-Json
  $icon.ShowBalloonTip(10000, $notice.title, $notice.body, 'None')
  $script:line = $reader.ReadLineAsync()
})
$timer.Start()
[System.Windows.Forms.Application]::Run()
`;

type TrayOptions = Parameters<Shell['createTray']>[0];

/** The icon beside the clock. Windows ties notices to it, so they come from here too. */
export class WindowsTray implements Tray {
  readonly #child: ChildProcess;
  #onNoticeClick: (() => void) | undefined;
  #isShown = false;

  /** Answers once the icon is there, or can't be. */
  static async show(options: TrayOptions): Promise<WindowsTray> {
    const { promise, resolve } = Promise.withResolvers<void>();
    const tray = new WindowsTray(options, resolve);
    await promise;
    return tray;
  }

  private constructor({ iconFile, tooltip, menu, onClick }: TrayOptions, onDecided: () => void) {
    const items = menu.map((item, index) => (item === 'separator' ? {} : { ...item, index }));
    this.#child = startPowerShell(SCRIPT, { iconFile, tooltip, menu: items });
    // An icon that can't be reached any more takes no notices either.
    this.#child.stdin!.on('error', (error) => log.debug('No tray:', error.message));
    this.#child.on('error', (error) => log.warn('The tray could not be started:', error));
    process.once('exit', () => this.#remove());
    this.#child.on('close', () => {
      this.#isShown = false;
      onDecided();
    });
    createInterface(this.#child.stdout!).on('line', (line) => {
      if (line === 'shown') {
        this.#isShown = true;
        onDecided();
      } else if (line === 'click') onClick();
      else if (line === 'notice') this.#onNoticeClick?.();
      else if (line.startsWith('menu ')) {
        const item = menu[Number(line.slice(5))];
        if (item && item !== 'separator') item.run();
      }
    });
  }

  get isShown(): boolean {
    return this.#isShown;
  }

  notify({ title, body, onClick }: Notice): void {
    this.#onNoticeClick = onClick;
    // An empty text would be refused.
    const json = JSON.stringify({ title, body: body || ' ' });
    this.#child.stdin!.write(`${Buffer.from(json).toString('base64')}\n`);
  }

  /** Windows ends the child with this process, and an icon without its program stays in the tray. */
  #remove(): void {
    if (!this.#isShown) return;
    this.#child.stdin!.write('\n');
    pauseThread(3 * LOOK_MS);
  }
}
