// Starts the version of Tarnwick that the file "current" names; updates leave it as it is.
using System;
using System.Diagnostics;
using System.IO;

static class Starter
{
    static void Main()
    {
        string folder = AppDomain.CurrentDomain.BaseDirectory;
        string version = File.ReadAllText(Path.Combine(folder, "current")).Trim();
        string program = Path.Combine(Path.Combine(folder, "versions"), version);
        string runtime = Path.Combine(Path.Combine(program, "runtime"), "node.exe");
        string entry = Path.Combine(Path.Combine(program, "main"), "entry.js");
        string arguments = "--disable-warning=ExperimentalWarning \"" + entry + "\"" + OwnArguments.Text;
        // Without it Windows would open a console for the runtime.
        Process.Start(new ProcessStartInfo(runtime, arguments) { UseShellExecute = false, CreateNoWindow = true });
    }
}
