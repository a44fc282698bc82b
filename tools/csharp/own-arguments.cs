using System;

static class OwnArguments
{
    // The arguments as they were written, so that nothing has to be quoted again.
    public static string Text
    {
        get
        {
            string line = Environment.CommandLine;
            int end = line.StartsWith("\"") ? line.IndexOf('"', 1) + 1 : line.IndexOf(' ');
            return end > 0 ? " " + line.Substring(end).Trim() : "";
        }
    }
}
