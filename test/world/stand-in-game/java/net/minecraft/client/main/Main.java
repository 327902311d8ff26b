package net.minecraft.client.main;

import java.io.IOException;
import java.io.PrintStream;
import java.lang.management.ManagementFactory;
import java.nio.charset.StandardCharsets;
import java.nio.file.Files;
import java.nio.file.Path;
import java.nio.file.Paths;
import java.util.ArrayList;
import java.util.Collections;
import java.util.List;

/** A game without a game: notes how it was started, then does what the file orders.txt in its folder says. */
public final class Main {
    private static final long HOUR_MS = 3_600_000;

    public static void main(String[] args) throws Exception {
        note(args);
        say(System.out, "[12:00:00] [Render thread/INFO]: Setting user: " + after(args, "--username"));
        for (String order : orders()) {
            String[] parts = order.split(" ", 2);
            obey(parts[0], parts.length > 1 ? parts[1] : "");
        }
    }

    private static void obey(String order, String detail) throws Exception {
        switch (order) {
            case "out": say(System.out, detail); break;
            case "err": say(System.err, detail); break;
            case "wait": Thread.sleep(Long.parseLong(detail)); break;
            case "flood": flood(Integer.parseInt(detail)); break;
            case "ignore-stop":
                Runtime.getRuntime().addShutdownHook(new Thread(() -> {
                    try {
                        Thread.sleep(HOUR_MS);
                    } catch (InterruptedException e) {
                        // Nobody interrupts it.
                    }
                }));
                break;
            case "exit": System.exit(Integer.parseInt(detail)); break;
            default: throw new IllegalArgumentException(order);
        }
    }

    /** Writes so many megabytes of ordinary log lines. */
    private static void flood(int megabytes) throws IOException {
        StringBuilder text = new StringBuilder();
        while (text.length() < 1 << 20) {
            text.append("[12:00:00] [Server thread/WARN]: Can't keep up! Is the server overloaded?\n");
        }
        byte[] bytes = text.toString().getBytes(StandardCharsets.UTF_8);
        for (int i = 0; i < megabytes; i++) System.out.write(bytes);
        System.out.flush();
    }

    private static List<String> orders() throws IOException {
        Path file = Paths.get("orders.txt");
        return Files.exists(file) ? Files.readAllLines(file) : Collections.singletonList("wait " + HOUR_MS);
    }

    private static void note(String[] args) throws IOException {
        List<String> lines = new ArrayList<>();
        for (String option : ManagementFactory.getRuntimeMXBean().getInputArguments()) lines.add("jvm " + option);
        lines.add("classpath " + System.getProperty("java.class.path"));
        for (String arg : args) lines.add("game " + arg);
        lines.add("manifest " + System.getenv("INST_MANIFEST"));
        Files.write(Paths.get("started.txt"), lines);
    }

    private static String after(String[] args, String option) {
        for (int i = 0; i + 1 < args.length; i++) if (args[i].equals(option)) return args[i + 1];
        return "nobody";
    }

    private static void say(PrintStream stream, String line) throws IOException {
        stream.write((line + "\n").getBytes(StandardCharsets.UTF_8));
        stream.flush();
    }
}
