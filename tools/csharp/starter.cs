// Starts the version of Tarnwick that the file "current" names; updates leave it as it is. As long as
// there is a file "previous", a new version has shown no window yet: when it fails, the one before
// comes back.
using System;
using System.ComponentModel;
using System.Diagnostics;
using System.IO;
using System.Runtime.InteropServices;

static class Starter
{
    const string Advice = "Unpack the whole archive first, then start Tarnwick from its folder.";
    const int AnyProcess = -1;
    const uint ErrorIcon = 0x10;

    static readonly string Folder = AppDomain.CurrentDomain.BaseDirectory;
    static readonly string Current = Path.Combine(Folder, "current");
    static readonly string Previous = Path.Combine(Folder, "previous");

    static void Main()
    {
        try
        {
            // Only this program may come to the front after the user's click; this passes it on.
            AllowSetForegroundWindow(AnyProcess);
            if (File.Exists(Previous))
            {
                if (EndsWell() || !File.Exists(Previous)) return;
                File.Replace(Previous, Current, null);
            }
            Start();
        }
        catch (Exception error)
        {
            // Else the text is blurred on a scaled screen.
            SetProcessDPIAware();
            MessageBoxW(IntPtr.Zero, Advice + "\n\n" + error.Message, "Tarnwick", ErrorIcon);
        }
    }

    static bool EndsWell()
    {
        try
        {
            Process program = Start();
            program.WaitForExit();
            return program.ExitCode == 0;
        }
        catch (Win32Exception)
        {
            return false;
        }
    }

    static Process Start()
    {
        string version = File.ReadAllText(Current).Trim();
        string program = Path.Combine(Path.Combine(Folder, "versions"), version);
        string runtime = Path.Combine(Path.Combine(program, "runtime"), "node.exe");
        string entry = Path.Combine(program, @"dist\main\entry.js");
        string arguments = "--disable-warning=ExperimentalWarning \"" + entry + "\"" + OwnArguments.Text;
        // Without it Windows would open a console for the runtime.
        return Process.Start(new ProcessStartInfo(runtime, arguments) { UseShellExecute = false, CreateNoWindow = true });
    }

    [DllImport("user32.dll")]
    static extern bool AllowSetForegroundWindow(int process);

    [DllImport("user32.dll")]
    static extern bool SetProcessDPIAware();

    [DllImport("user32.dll", CharSet = CharSet.Unicode)]
    static extern int MessageBoxW(IntPtr owner, string text, string title, uint kind);
}
