// Stands in for Java on Windows: runs the tiny game with the Node.js that a file beside it names.
using System;
using System.Diagnostics;
using System.IO;
using System.Threading;

static class TinyJava
{
    static int Main()
    {
        string folder = Path.Combine(AppDomain.CurrentDomain.BaseDirectory, "..", "lib");
        // The text is used as it is, so the file must hold the bare path, without a line break.
        string runtime = File.ReadAllText(Path.Combine(folder, "node-path"));
        string arguments = "\"" + Path.Combine(folder, "tiny-java.mjs") + "\"" + OwnArguments.Text;
        Process game = Process.Start(new ProcessStartInfo(runtime, arguments)
        {
            UseShellExecute = false,
            CreateNoWindow = true,
            RedirectStandardOutput = true,
            RedirectStandardError = true,
        });
        // Both streams are read at once: if errors waited for the end of the output, a game that
        // fills their pipe would block and never end.
        Thread errors = new Thread(() => game.StandardError.BaseStream.CopyTo(Console.OpenStandardError()));
        errors.Start();
        game.StandardOutput.BaseStream.CopyTo(Console.OpenStandardOutput());
        // Without this, the last errors could be lost when the program returns.
        errors.Join();
        game.WaitForExit();
        return game.ExitCode;
    }
}
