import { patternsOf, type ShowFileDialog } from '../file-dialogs.ts';
import { runPowerShell } from './powershell.ts';

const SCRIPT = `
if ($in.kind -eq 'folder') {
  $dialog = New-Object System.Windows.Forms.FolderBrowserDialog
  $dialog.Description = $in.title
  if ($in.folder) { $dialog.SelectedPath = $in.folder }
} else {
  if ($in.kind -eq 'save') {
    $dialog = New-Object System.Windows.Forms.SaveFileDialog
  } else {
    $dialog = New-Object System.Windows.Forms.OpenFileDialog
    $dialog.Multiselect = $in.multiple
  }
  $dialog.Title = $in.title
  $dialog.Filter = $in.filter
  if ($in.folder) { $dialog.InitialDirectory = $in.folder }
  if ($in.name) { $dialog.FileName = $in.name }
}
# Without an owner in front, the dialog could open behind the launcher.
$owner = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true }
if ($dialog.ShowDialog($owner) -eq 'OK') {
  if ($in.kind -eq 'folder') { Answer $dialog.SelectedPath } else { Answer $dialog.FileNames }
}
`;

export const showWindowsFileDialog: ShowFileDialog = ({ filters, ...request }) => {
  const filter = filters.map((each) => `${each.name}|${patternsOf(each).join(';')}`).join('|');
  return runPowerShell(SCRIPT, { ...request, filter });
};
