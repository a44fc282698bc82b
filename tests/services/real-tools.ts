/**
 * A class compiled for Java 8. Tests use it in place of the tools that loader installers run.
 * If the machine has no Java, `tiny-java.mjs` does what this class would do. The source:
 *
 *   package standin;
 *   import java.io.File;
 *   import java.io.FileReader;
 *   import java.io.FileWriter;
 *   import java.util.Arrays;
 *   import java.util.List;
 *   import java.util.Properties;
 *   public class Processor {
 *     public static void main(String[] args) throws Exception {
 *       Properties plan = new Properties();
 *       File file = new File("processor.properties");
 *       if (file.exists()) plan.load(new FileReader(file));
 *       System.err.print(plan.getProperty("error", ""));
 *       Thread.sleep(Long.parseLong(plan.getProperty("sleep", "0")));
 *       List<String> list = Arrays.asList(args);
 *       File output = new File(list.get(list.indexOf("--output") + 1));
 *       output.getParentFile().mkdirs();
 *       try (FileWriter writer = new FileWriter(output)) {
 *         writer.write("made by a processor: " + list + "\n");
 *       }
 *       System.out.println("Wrote " + output);
 *       System.exit(Integer.parseInt(plan.getProperty("exit", "0")));
 *     }
 *   }
 */
export const PROCESSOR_CLASS = Buffer.from(
  `
    yv66vgAAADQAmgoAAgADBwAEDAAFAAYBABBqYXZhL2xhbmcvT2JqZWN0AQAGPGluaXQ+AQADKClWBwAIAQAUamF2YS91dGls
    L1Byb3BlcnRpZXMKAAcAAwcACwEADGphdmEvaW8vRmlsZQgADQEAFHByb2Nlc3Nvci5wcm9wZXJ0aWVzCgAKAA8MAAUAEAEA
    FShMamF2YS9sYW5nL1N0cmluZzspVgoACgASDAATABQBAAZleGlzdHMBAAMoKVoHABYBABJqYXZhL2lvL0ZpbGVSZWFkZXIK
    ABUAGAwABQAZAQARKExqYXZhL2lvL0ZpbGU7KVYKAAcAGwwAHAAdAQAEbG9hZAEAEyhMamF2YS9pby9SZWFkZXI7KVYJAB8A
    IAcAIQwAIgAjAQAQamF2YS9sYW5nL1N5c3RlbQEAA2VycgEAFUxqYXZhL2lvL1ByaW50U3RyZWFtOwgAJQEABWVycm9yCAAn
    AQAACgAHACkMACoAKwEAC2dldFByb3BlcnR5AQA4KExqYXZhL2xhbmcvU3RyaW5nO0xqYXZhL2xhbmcvU3RyaW5nOylMamF2
    YS9sYW5nL1N0cmluZzsKAC0ALgcALwwAMAAQAQATamF2YS9pby9QcmludFN0cmVhbQEABXByaW50CAAyAQAFc2xlZXAIADQB
    AAEwCgA2ADcHADgMADkAOgEADmphdmEvbGFuZy9Mb25nAQAJcGFyc2VMb25nAQAVKExqYXZhL2xhbmcvU3RyaW5nOylKCgA8
    AD0HAD4MADIAPwEAEGphdmEvbGFuZy9UaHJlYWQBAAQoSilWCgBBAEIHAEMMAEQARQEAEGphdmEvdXRpbC9BcnJheXMBAAZh
    c0xpc3QBACUoW0xqYXZhL2xhbmcvT2JqZWN0OylMamF2YS91dGlsL0xpc3Q7CABHAQAILS1vdXRwdXQLAEkASgcASwwATABN
    AQAOamF2YS91dGlsL0xpc3QBAAdpbmRleE9mAQAVKExqYXZhL2xhbmcvT2JqZWN0OylJCwBJAE8MAFAAUQEAA2dldAEAFShJ
    KUxqYXZhL2xhbmcvT2JqZWN0OwcAUwEAEGphdmEvbGFuZy9TdHJpbmcKAAoAVQwAVgBXAQANZ2V0UGFyZW50RmlsZQEAECgp
    TGphdmEvaW8vRmlsZTsKAAoAWQwAWgAUAQAGbWtkaXJzBwBcAQASamF2YS9pby9GaWxlV3JpdGVyCgBbABgHAF8BABdqYXZh
    L2xhbmcvU3RyaW5nQnVpbGRlcgoAXgADCABiAQAVbWFkZSBieSBhIHByb2Nlc3NvcjogCgBeAGQMAGUAZgEABmFwcGVuZAEA
    LShMamF2YS9sYW5nL1N0cmluZzspTGphdmEvbGFuZy9TdHJpbmdCdWlsZGVyOwoAXgBoDABlAGkBAC0oTGphdmEvbGFuZy9P
    YmplY3Q7KUxqYXZhL2xhbmcvU3RyaW5nQnVpbGRlcjsIAGsBAAEKCgBeAG0MAG4AbwEACHRvU3RyaW5nAQAUKClMamF2YS9s
    YW5nL1N0cmluZzsKAFsAcQwAcgAQAQAFd3JpdGUKAFsAdAwAdQAGAQAFY2xvc2UHAHcBABNqYXZhL2xhbmcvVGhyb3dhYmxl
    CgB2AHkMAHoAewEADWFkZFN1cHByZXNzZWQBABgoTGphdmEvbGFuZy9UaHJvd2FibGU7KVYJAB8AfQwAfgAjAQADb3V0CACA
    AQAGV3JvdGUgCgAtAIIMAIMAEAEAB3ByaW50bG4IAIUBAARleGl0CgCHAIgHAIkMAIoAiwEAEWphdmEvbGFuZy9JbnRlZ2Vy
    AQAIcGFyc2VJbnQBABUoTGphdmEvbGFuZy9TdHJpbmc7KUkKAB8AjQwAhQCOAQAEKEkpVgcAkAEAEXN0YW5kaW4vUHJvY2Vz
    c29yAQAEQ29kZQEABG1haW4BABYoW0xqYXZhL2xhbmcvU3RyaW5nOylWAQANU3RhY2tNYXBUYWJsZQcAlgEAE1tMamF2YS9s
    YW5nL1N0cmluZzsBAApFeGNlcHRpb25zBwCZAQATamF2YS9sYW5nL0V4Y2VwdGlvbgAhAI8AAgAAAAAAAgABAAUABgABAJEA
    AAARAAEAAQAAAAUqtwABsQAAAAAACQCSAJMAAgCRAAABRgAFAAgAAADauwAHWbcACUy7AApZEgy3AA5NLLYAEZkADyu7ABVZ
    LLcAF7YAGrIAHisSJBImtgAotgAsKxIxEjO2ACi4ADW4ADsquABATrsAClktLRJGuQBIAgAEYLkATgIAwABStwAOOgQZBLYA
    VLYAWFe7AFtZGQS3AF06BRkFuwBeWbcAYBJhtgBjLbYAZxJqtgBjtgBstgBwGQW2AHOnABk6BhkFtgBzpwAMOgcZBhkHtgB4
    GQa/sgB8uwBeWbcAYBJ/tgBjGQS2AGe2AGy2AIErEoQSM7YAKLgAhrgAjLEAAgB2AJMAmwB2AJ0AogClAHYAAQCUAAAASgAF
    /QAlBwAHBwAK/wB1AAYHAJUHAAcHAAoHAEkHAAoHAFsAAQcAdv8ACQAHBwCVBwAHBwAKBwBJBwAKBwBbBwB2AAEHAHYI+QAC
    AJcAAAAEAAEAmAAA
  `,
  'base64',
);

/**
 *   package optifine;
 *   import java.nio.file.Files;
 *   import java.nio.file.Paths;
 *   public class Patcher {
 *     public static void main(String[] args) throws Exception {
 *       Files.copy(Paths.get(args[0]), Paths.get(args[2]));
 *     }
 *   }
 */
export const PATCHER_CLASS = Buffer.from(
  `
    yv66vgAAADQAHwoAAgADBwAEDAAFAAYBABBqYXZhL2xhbmcvT2JqZWN0AQAGPGluaXQ+AQADKClWBwAIAQAQamF2YS9sYW5n
    L1N0cmluZwoACgALBwAMDAANAA4BABNqYXZhL25pby9maWxlL1BhdGhzAQADZ2V0AQA7KExqYXZhL2xhbmcvU3RyaW5nO1tM
    amF2YS9sYW5nL1N0cmluZzspTGphdmEvbmlvL2ZpbGUvUGF0aDsHABABABhqYXZhL25pby9maWxlL0NvcHlPcHRpb24KABIA
    EwcAFAwAFQAWAQATamF2YS9uaW8vZmlsZS9GaWxlcwEABGNvcHkBAFkoTGphdmEvbmlvL2ZpbGUvUGF0aDtMamF2YS9uaW8v
    ZmlsZS9QYXRoO1tMamF2YS9uaW8vZmlsZS9Db3B5T3B0aW9uOylMamF2YS9uaW8vZmlsZS9QYXRoOwcAGAEAEG9wdGlmaW5l
    L1BhdGNoZXIBAARDb2RlAQAEbWFpbgEAFihbTGphdmEvbGFuZy9TdHJpbmc7KVYBAApFeGNlcHRpb25zBwAeAQATamF2YS9s
    YW5nL0V4Y2VwdGlvbgAhABcAAgAAAAAAAgABAAUABgABABkAAAARAAEAAQAAAAUqtwABsQAAAAAACQAaABsAAgAZAAAAKQAD
    AAEAAAAdKgMyA70AB7gACSoFMgO9AAe4AAkDvQAPuAARV7EAAAAAABwAAAAEAAEAHQAA
  `,
  'base64',
);
