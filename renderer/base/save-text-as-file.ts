/** Asks the user where to save the text. Replaces characters that a file name can't hold. */
export function saveTextAsFile(text: string, fileName: string): void {
  const address = URL.createObjectURL(new Blob([text], { type: 'text/plain' }));
  const link = document.createElement('a');
  link.href = address;
  // oxlint-disable-next-line no-control-regex
  link.download = fileName.replace(/[\\/:*?"<>|\u0000-\u001f]+/g, '_');
  link.click();
  URL.revokeObjectURL(address);
}
