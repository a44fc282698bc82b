// Starts the version of Tarnwick that the file "current" names; no update replaces this starter.
// While there is a file "previous", the version in "current" is on trial: if that version fails,
// the starter goes back to the version in "previous".
using System;
using System.Diagnostics;
using System.IO;
using System.Runtime.InteropServices;

static class Starter
{
    const string Advice = "Unpack the whole archive into a folder of your own, then start Tarnwick there.";
    const int AnyProcess = -1;
    const uint ErrorIcon = 0x10;

    static readonly string Folder = AppDomain.CurrentDomain.BaseDirectory;
    static readonly string Current = Path.Combine(Folder, "current");
    static readonly string Previous = Path.Combine(Folder, "previous");

    static void Main()
    {
        try
        {
            if (Folder.IndexOf(@"\AppData\Local\Temp\", StringComparison.OrdinalIgnoreCase) >= 0)
            {
                // WinRAR puts programs that are opened in an archive there, and deletes them later.
                Tell(Advice);
                return;
            }
            // These may be set for other programs, and can keep the runtime from starting.
            Environment.SetEnvironmentVariable("OPENSSL_CONF", null);
            Environment.SetEnvironmentVariable("NODE_OPTIONS", null);
            // Without this, the runtime refuses to start in the compatibility mode for Windows 7.
            Environment.SetEnvironmentVariable("NODE_SKIP_PLATFORM_CHECK", "1");
            // Lets the launcher come to the front: without this, only the clicked starter could.
            AllowSetForegroundWindow(AnyProcess);
            string version = Read(Current);
            if (File.Exists(Previous))
            {
                // Checks both files again: they may have changed while the version ran.
                if (EndsWell(version) || !File.Exists(Previous) || Read(Current) != version) return;
                version = Read(Previous);
                PutBack();
            }
            Start(version);
        }
        catch (Exception error)
        {
            Tell(Advice + "\n\n" + error.Message);
        }
    }

    static void Tell(string text)
    {
        // Without this, the text is blurred on a scaled screen.
        SetProcessDPIAware();
        MessageBoxW(IntPtr.Zero, text, "Tarnwick", ErrorIcon);
    }

    static bool EndsWell(string version)
    {
        try
        {
            Process program = Start(version);
            program.WaitForExit();
            return program.ExitCode == 0;
        }
        catch (Exception)
        {
            return false;
        }
    }

    static void PutBack()
    {
        try
        {
            // With `true`, this succeeds even if the file's permissions can't be kept.
            File.Replace(Previous, Current, null, true);
        }
        catch (Exception)
        {
            // If the folder is read-only, the next start tries the failed version again.
        }
    }

    static string Read(string file)
    {
        return File.Exists(file) ? File.ReadAllText(file).Trim() : "";
    }

    static Process Start(string version)
    {
        string program = Path.Combine(Path.Combine(Folder, "versions"), version);
        string runtime = Path.Combine(Path.Combine(program, "runtime"), "node.exe");
        string entry = Path.Combine(program, @"dist\main\entry.js");
        string arguments = "--disable-warning=ExperimentalWarning \"" + entry + "\"" + OwnArguments.Text;
        // Without `CreateNoWindow`, Windows would open a console for the runtime.
        return Process.Start(new ProcessStartInfo(runtime, arguments) { UseShellExecute = false, CreateNoWindow = true });
    }

    [DllImport("user32.dll")]
    static extern bool AllowSetForegroundWindow(int process);

    [DllImport("user32.dll")]
    static extern bool SetProcessDPIAware();

    [DllImport("user32.dll", CharSet = CharSet.Unicode)]
    static extern int MessageBoxW(IntPtr owner, string text, string title, uint kind);
}
