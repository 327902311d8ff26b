package pelto.quests;

import java.io.IOException;
import java.nio.charset.StandardCharsets;
import java.nio.file.Files;
import java.nio.file.Path;
import java.nio.file.Paths;
import net.fabricmc.api.ClientModInitializer;

/** Tells in the game's log what the launcher has left in the inbox. */
public final class PeltoQuests implements ClientModInitializer {
    private static final Path INBOX = Paths.get("pelto", "unlocks.tsv");

    @Override
    public void onInitializeClient() {
        try {
            if (!Files.exists(INBOX)) return;
            for (String line : Files.readAllLines(INBOX, StandardCharsets.UTF_8)) {
                String[] fields = line.split("\t", 3);
                if (fields.length > 1) System.out.println("[Pelto Quests] Unlocked: ".concat(fields[1]));
            }
        } catch (IOException error) {
            System.out.println("[Pelto Quests] The inbox can't be read");
        }
    }
}
