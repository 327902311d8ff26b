package net.fabricmc.api;

/** As the mod loader has it. Only compiled against; the jars come without it. */
public interface ClientModInitializer {
    void onInitializeClient();
}
