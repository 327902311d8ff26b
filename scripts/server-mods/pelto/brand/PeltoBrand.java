package pelto.brand;

import net.fabricmc.api.ClientModInitializer;

/** Says in the game's log that the game belongs to the network's launcher. */
public final class PeltoBrand implements ClientModInitializer {
    @Override
    public void onInitializeClient() {
        System.out.println("[Pelto Brand] Welcome to Pelto SMP");
    }
}
