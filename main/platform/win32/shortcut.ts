import type { Shortcut } from '../platform.ts';
import { runPowerShell } from './powershell.ts';
import { WITHOUT_CONSOLE } from './without-console.js';

/**
 * The system's own object for shortcuts. Scripts can also reach it by a simpler one, which takes no
 * names in other scripts than the system's, and no application id.
 */
const SHORTCUT_SOURCE = `
using System;
using System.Runtime.InteropServices;
using System.Runtime.InteropServices.ComTypes;
using System.Text;

[ComImport, Guid("00021401-0000-0000-C000-000000000046")]
public class ShellLink { }

[ComImport, InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
[Guid("000214F9-0000-0000-C000-000000000046")]
public interface IShellLink {
  void GetPath([MarshalAs(UnmanagedType.LPWStr)] StringBuilder file, int size, IntPtr data, uint flags);
  void GetIDList(out IntPtr list);
  void SetIDList(IntPtr list);
  void GetDescription([MarshalAs(UnmanagedType.LPWStr)] StringBuilder text, int size);
  void SetDescription([MarshalAs(UnmanagedType.LPWStr)] string text);
  void GetWorkingDirectory([MarshalAs(UnmanagedType.LPWStr)] StringBuilder folder, int size);
  void SetWorkingDirectory([MarshalAs(UnmanagedType.LPWStr)] string folder);
  void GetArguments([MarshalAs(UnmanagedType.LPWStr)] StringBuilder arguments, int size);
  void SetArguments([MarshalAs(UnmanagedType.LPWStr)] string arguments);
  void GetHotkey(out short key);
  void SetHotkey(short key);
  void GetShowCmd(out int command);
  void SetShowCmd(int command);
  void GetIconLocation([MarshalAs(UnmanagedType.LPWStr)] StringBuilder file, int size, out int index);
  void SetIconLocation([MarshalAs(UnmanagedType.LPWStr)] string file, int index);
  void SetRelativePath([MarshalAs(UnmanagedType.LPWStr)] string file, uint reserved);
  void Resolve(IntPtr window, uint flags);
  void SetPath([MarshalAs(UnmanagedType.LPWStr)] string file);
}

[StructLayout(LayoutKind.Sequential, Pack = 4)]
public struct PropertyKey {
  public Guid Format;
  public uint Id;
}

[StructLayout(LayoutKind.Sequential)]
public struct PropertyText {
  public ushort Type;
  public ushort Reserved1;
  public ushort Reserved2;
  public ushort Reserved3;
  public IntPtr Text;
  public IntPtr Rest;
}

[ComImport, InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
[Guid("886D8EEB-8CF2-4446-8D02-CDBA1DBDCF99")]
public interface IPropertyStore {
  void GetCount(out uint count);
  void GetAt(uint index, out PropertyKey key);
  void GetValue(ref PropertyKey key, out PropertyText value);
  void SetValue(ref PropertyKey key, ref PropertyText value);
  void Commit();
}

public static class Shortcut {
  public static void Write(
    string file, string target, string arguments, string icon, string description, string appId
  ) {
    object link = new ShellLink();
    IShellLink shellLink = (IShellLink)link;
    shellLink.SetPath(target);
    shellLink.SetArguments(arguments);
    shellLink.SetIconLocation(icon, 0);
    shellLink.SetDescription(description);
    PropertyKey key = new PropertyKey();
    key.Format = new Guid("9F4C2855-9F79-4B39-A8D0-E1D42DE1D5F3");
    key.Id = 5;
    PropertyText value = new PropertyText();
    value.Type = 31;
    value.Text = Marshal.StringToCoTaskMemUni(appId);
    try {
      IPropertyStore properties = (IPropertyStore)link;
      properties.SetValue(ref key, ref value);
      properties.Commit();
    } finally {
      Marshal.FreeCoTaskMem(value.Text);
    }
    ((IPersistFile)link).Save(file, true);
  }
}
`;

const SCRIPT = `
Add-Type -TypeDefinition @'
${SHORTCUT_SOURCE}
'@
[Shortcut]::Write($in.file, $in.target, $in.arguments, $in.iconFile, $in.description, $in.appId)
`;

/** Fails when the system refuses it. */
export async function writeWindowsShortcut({ args, ...shortcut }: Shortcut): Promise<void> {
  // No path or argument of this program can hold a quotation mark on Windows.
  const line = [...args, WITHOUT_CONSOLE].map((arg) => `"${arg}"`).join(' ');
  await runPowerShell(SCRIPT, { ...shortcut, arguments: line });
}
