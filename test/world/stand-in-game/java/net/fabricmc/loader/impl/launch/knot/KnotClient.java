package net.fabricmc.loader.impl.launch.knot;

/** Stands where the mod loader starts the game. */
public final class KnotClient {
    public static void main(String[] args) throws Exception {
        net.minecraft.client.main.Main.main(args);
    }
}
