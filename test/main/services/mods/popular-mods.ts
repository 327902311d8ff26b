/** About a thousand of the most popular mods, by the names in their catalogue addresses. */
export const POPULAR_MODS: readonly string[] = `
sodium lithium iris fabric-api modmenu cloth-config ferrite-core entityculling yacl indium lazydfu starlight krypton
phosphor immediatelyfast dynamic-fps sodium-extra reeses-sodium-options more-culling memoryleakfix modernfix c2me-fabric
enhancedblockentities ebe continuity lambdynamiclights lambdabettergrass entitytexturefeatures entity-model-features
appleskin jei rei emi roughly-enough-items just-enough-items jade wthit hwyla waila the-one-probe inventory-profiles-next
mouse-tweaks mouse-wheelie inventory-sorter xaeros-minimap xaeros-world-map journeymap voxelmap antique-atlas simple-voice-chat
plasmo-voice architectury-api fabric-language-kotlin kotlin-for-forge geckolib balm collective bookshelf-lib puzzles-lib
malilib litematica minihud tweakeroo item-scroller tweakermore masa-gadget carpet carpet-extra syncmatica servux
worldedit worldedit-cui-fe3 create create-fabric create-steam-n-rails create-crafts-additions create-confectionery create-deco
create-enchantment-industry create-slice-and-dice create-big-cannons create-clockwork valkyrien-skies eureka create-aeronautics
farmers-delight farmers-delight-fabric brewin-and-chewin ends-delight nethers-delight oceans-delight crabbers-delight
supplementaries amendments moonlight every-compat quark zeta autoreglib botania patchouli thaumcraft ars-nouveau
irons-spells-n-spellbooks hexcasting spectrum occultism blood-magic astral-sorcery roots embers malum reliquary
applied-energistics-2 refined-storage refined-storage-addons extra-cells ae2-things ae2wtlib mekanism mekanism-generators
mekanism-tools mekanism-additions thermal-expansion thermal-foundation thermal-dynamics cofh-core industrial-craft-2
immersive-engineering immersive-petroleum immersive-aircraft immersive-portals immersive-melodies immersive-paintings
immersive-armors immersive-weathering tech-reborn modern-industrialization energized-power powah flux-networks ender-io
enderio-machines ender-storage enderstorage ender-chests ender-tanks iron-chests iron-furnaces iron-backpacks storage-drawers
functional-storage sophisticated-backpacks sophisticated-storage sophisticated-core travelers-backpack backpacked inmis
tinkers-construct mantle construct-armory tinkers-levelling-addon silent-gear silent-lib silents-gems gravestone
gravestones you-re-in-grave-danger corpse corail-tombstone universal-graves forgotten-graves waystones fwaystones warp-pads
biomes-o-plenty terrablender terralith tectonic incendium nullscape structory amplified-nether explorify oh-the-biomes-youll-go
oh-the-biomes-weve-gone regions-unexplored william-wythers-overhauled-overworld blue-skies twilight-forest the-aether
aether-legacy deep-aether the-undergarden the-abyss the-betweenlands the-midnight bumblezone the-bumblezone-fabric
betterend betternether bclib yungs-api yungs-better-dungeons yungs-better-mineshafts yungs-better-strongholds
yungs-better-ocean-monuments yungs-better-nether-fortresses yungs-better-desert-temples yungs-better-witch-huts
yungs-better-jungle-temples yungs-better-end-island yungs-bridges yungs-extras yungs-cave-biomes repurposed-structures-fabric
dungeons-and-taverns when-dungeons-arise dungeon-crawl towns-and-towers choicetheorems-overhauled-village ct-overhaul-village
better-village-fabric guard-villagers villager-names easy-villagers trade-cycling minecolonies structurize domum-ornamentum
millenaire mca-reborn minecraft-comes-alive alexs-mobs alexs-caves citadel mowzies-mobs ice-and-fire llibrary
friends-and-foes naturalist critters-and-companions untamed-wilds ecologics better-animals-plus exotic-birds fish-of-thieves
aquaculture upgrade-aquatic unusual-fish-mod spawn hybrid-aquatic savage-and-ravage environmental autumnity neapolitan
atmospheric buzzier-bees blueprint endergetic abnormals-delight caverns-and-chasms berry-good clayworks woodworks boatload
mutant-monsters mutant-beasts born-in-chaos eyes-in-the-darkness from-the-fog cave-dweller the-man-from-the-fog sculk-horde
scape-and-run-parasites lycanites-mobs primitive-mobs rotten-creatures dungeons-mobs dungeons-gear mcdw mcda simply-swords
better-combat playeranimator bendy-lib first-person-model not-enough-animations 3dskinlayers emotecraft emotes epic-fight
combat-roll shoulder-surfing-reloaded do-a-barrel-roll camera-utils zoomify ok-zoomer logical-zoom wi-zoom just-zoom
freecam replaymod flashback bobby distanthorizons farsight noisium chunky chunky-border chunk-pregenerator spark
observable clumps lmd alternate-current servercore ksyxis smooth-boot-fabric smooth-boot-reloaded threadtweak lazy-language-loader
fast-ip-ping debugify no-chat-reports chat-heads chatpatches chat-patches more-chat-history chatting compact-chat
better-ping-display-fabric betterf3 better-third-person better-statistics-screen better-advancements better-mount-hud
betterfps better-mods-button better-beds better-foliage better-leaves better-clouds better-trees betterhurtcam better-sprinting
appleskin-hud armor-hud hud-manager neat health-indicators healthcare torohealth toro-health-damage-indicators damage-numbers
auto-hud raised status-effect-bars statuseffecttimer fabrishot status-effect-timer horseman legendary-tooltips
iceberg highlighter equipment-compare item-borders advancement-plaques prism-lib enchantment-descriptions
shulkerboxtooltip shulker-tooltip peek tool-stats tooltipfix tooltip-rareness enchanting-infuser easy-magic easy-anvils
visual-workbench trade-experience universal-enchants visuality particular falling-leaves effective illuminations wakes
sound-physics-remastered ambientsounds creativecore presence-footsteps dynamic-surroundings extrasounds sounds auditory
cool-rain drip-sounds things-of-nature make-bubbles-pop particle-rain explosive-enhancement subtle-effects
spyglass-improvements fancymenu konkrete drippy-loading-screen loadmyresources melody panorama-fix mod-menu-badges-lib
custom-main-menu custom-window-title essential skin-layers capes customskinloader fabrictailor skinrestorer
tl-skin-cape wavey-capes ears elytra-slot elytra-trims trinkets curios accessories baubles artifacts relics
cosmetic-armor-reworked armourers-workshop ornamental show-me-your-skin wildfire-gender-mod hats vanity
origins apoli pehkui calio extra-origins medieval-origins mob-origins origins-classes icarus identity woodwalkers
morph walkers shape-shifter-curse rats pixelmon cobblemon cobblemon-extras pokecube simple-tms
vampirism werewolves bewitchment witchery the-vampires-need-umbrellas haunted-harvest
mc-dungeons-weapons medieval-weapons bettertridents archers-paradox nyfs-quivers
paladins-and-priests wizards rogues-and-warriors archers spell-engine spell-power runes skill-tree puffish-skills
level-z levelz projectmmo pmmo passive-skill-tree apotheosis placebo apothic-attributes apothic-enchanting champions
lootr loot-integrations lootbeams loot-beams-refork better-loot treasure-distance
carry-on carry-on-extend ftb-quests ftb-teams ftb-chunks ftb-library ftb-ultimine ftb-essentials ftb-ranks ftb-backups-2
ftb-xmod-compat item-filters kubejs rhino probejs crafttweaker contenttweaker modtweaker minetweaker groovyscript
lootjs ponderjs kubejs-create jsmacros openloader global-packs paxi default-options yosbr configured catalogue
controlling searchables controlify midnightcontrols controllable mouse-wheelie-2 keybindspurger amecs nmuk
optifine optifabric optiboxes optigui canvas sodium-shadowy-path-blocks nvidium vulkanmod oculus embeddium rubidium
magnesium chlorine textrues-embeddium-options rubidium-extra embeddiumplus sodium-dynamic-lights sodiumdynamiclights
dynamiclights-reforged ryoamiclights magnesium-dynamic-lights radium radium-reforged canary roadrunner saturn
cull-less-leaves cull-leaves fps-reducer ai-improvements performant fastload fastworkbench fastfurnace fastsuite
toastcontrol toast-killer hide-experimental-warning disable-custom-worlds-advice no-resource-pack-warnings
worldloadtime get-it-together-drops connectivity packetfixer packet-fixer raknetify krypton-reno velocitab
login-protections neruina notenoughcrashes not-enough-crashes crash-assistant crash-utilities dark-mode-everywhere
dark-loading-screen darkloadingscreen nicer-skies custom-stars fabricskyboxes fabric-skyboxes-interop skyvillages
cit-resewn chime animatica colormatic polytone fusion-connected-textures ctm connected-textures-mod athena
chisel chisels-and-bits rechiseled chipped little-tiles littletiles framedblocks carpentersblocks
macaws-bridges macaws-doors macaws-fences-and-walls macaws-furniture macaws-lights-and-lamps macaws-paintings
macaws-paths-and-pavings macaws-roofs macaws-trapdoors macaws-windows macaws-stairs mcw-biomes-o-plenty
mrcrayfish-furniture-mod refurbished-furniture mrcrayfish-gun-mod mrcrayfish-vehicle-mod mrcrayfish-device-mod
handcrafted another-furniture decorative-blocks decocraft bibliocraft cluttered fairylights fairy-lights lanterns-galore
adorn paladins-furniture fantasy-furniture absent-by-design blockus twigs earthmobsmod additional-lanterns
building-wands construction-wand building-gadgets effortless-building schematica buildguide axiom
computercraft cc-tweaked advanced-peripherals opencomputers oc2 cccbridge rftools rftools-dimensions mcjtylib xnet
integrated-dynamics integrated-tunnels integrated-terminals cyclops-core common-capabilities colossal-chests evilcraft
redstone-plus redstone-tools project-red wireless-redstone wired-redstone securitycraft more-red super-circuit-maker
pneumaticcraft-repressurized buildcraft railcraft forestry binnie-mods gendustry magic-bees extra-bees productivebees
productive-trees resourceful-bees resourceful-lib resourceful-config bee-fix careerbees gregtech gregtech-ceu gtceu-modern
terrafirmacraft terrafirmagreg tfc-metallum betterwithmods better-than-wolves vintage-craft hardcore-darkness
tough-as-nails dehydration cold-sweat serene-seasons fabric-seasons ecliptic-seasons weather2 weather-storms-tornadoes
protection-pixel rad-bows geolosys nuclearcraft nuclear-science big-reactors extreme-reactors bigger-reactors
zerocore brandons-core draconic-evolution avaritia re-avaritia projecte equivalent-exchange-3 mystical-agriculture
cucumber-library mystical-agradditions agricraft pams-harvestcraft-2-crops pams-harvestcraft-2-trees croptopia
simple-farming lets-do-vinery lets-do-bakery lets-do-brewery lets-do-candlelight lets-do-farm-and-charm herbal-brews
lets-do-beachparty lets-do-nethervinery lets-do-bloomingnature lets-do-meadow lets-do-api doapi cooking-for-blockheads
delightful expanded-delight miners-delight more-delight veggies-delight corn-delight cultural-delights culturaldelights
festive-delight fruits-delight my-nethers-delight rusticdelight ubes-delight youkais-homecoming
galacticraft-legacy galacticraft-planets ad-astra ad-astra-giselle-addon beyond-earth stellaris advanced-rocketry
northstar cosmos future-mc futuremc moon-phases starry-skies the-moon
immersive-railroading universal-mod-core minecraft-transit-railway mtr steves-carts minecarts-plus little-logistics
automobility transport-simulator immersive-vehicles flans-mod flans-mod-reloaded vics-point-blank point-blank
timeless-and-classics-zero tacz scorched-guns superb-warfare cgm additional-guns ballistix icbm-classic
small-ships astikor-carts astikorcarts-redux horse-carts callable-horses genetic-animals swem
hammers-and-smithing veinminer vein-mining oreexcavation ore-excavation fallingtree treechop tree-harvester
treecapitator lumberjack timber-mod dynamic-trees dynamictrees-bop hyper-lighting nature-compass natures-compass
explorers-compass structure-compass gps-compass map-atlases atlas-viewer mapfrontiers worldmap mapwriter
dimensional-doors dimdoors compact-machines compactmachines hyperbox simplyteleporters telepastries teleporters
stargate-journey sgjourney stargate-network portalgun portal-gun portal-cubed gravity-api
dimensional-dungeons mining-dimension aroma1997s-dimensional-world rftoolsdim custom-portal-api
utility-belt tool-belt tools-complement toolbelt backpack-plus item-magnet simple-magnets magnet-mod ender-pouch
torchmaster mega-torch torch-slabs amethyst-torches hang-glider hang-gliders open-glider paraglider grappling-hook-mod
grapplemod parcool parkour wall-jump walljump-txf elytra-bounce better-elytra elytra-physics aileron
xp-obelisk xptome xp-from-harvest experience-bug-fix experience-container mending-fix bottled-xp
random-mob-effects random-things random-patches actually-additions extra-utilities extra-utilities-2 cyclic
openblocks openmodslib nether-portal-fix netherportalfix portal-linking nether-chested netherite-plus netheriteplus
better-netherite-template advanced-netherite extended-netherite copper-age copper-equipment deeperdarker deeper-and-darker
deeper-caves cave-biomes caves-and-cliffs-backport wild-backport the-outer-end outer-end end-remastered endrem
endgoblintraders goblin-traders wandering-trader-plus trading-post tradingpost villager-trading-station
bosses-of-mass-destruction bosses-rise cataclysm l-enders-cataclysm fantasy-armor dragon-mounts dragon-mounts-legacy
dragon-survival dragonfyre isle-of-berk wyrmroost fossils-and-archeology fossil prehistoric-fauna jurassicraft
dinosaur-dimension lost-cities the-lost-cities the-lost-castle lost-souls zombie-awareness zombie-extreme undead-nights
enhanced-celestials bloodmoon blood-moon hordes the-hordes apocalypse-now doomsday-decoration crack-of-doomsday
infernal-mobs special-mobs nightmares the-flesh-that-hates phantom-config phantoms-rise dread-steel
sanity-descent-into-madness psi wizardry electroblobs-wizardry mana-and-artifice mahou-tsukai tale-of-kingdoms
ancient-warfare-2 the-kingdom medieval-music medieval-buildings medieval-craft recruits villager-recruits
workers villager-workers siege-machines siege-weapons man-of-many-planes custom-npcs customnpcs-unofficial easy-npc
taterzens citizens-fabric styled-chat styled-player-list styled-nicknames polymer factorytools placeholder-api
luckperms essential-commands fabric-essentials homes spawn-command tpa-command vanish invview ledger coreprotect
grieflogger claims flan goml-reserved open-parties-and-claims opac ftb-utilities common-protection-api
universal-shops simple-discord-rpc craftpresence discord-integration discord4fabric dcintegration simple-rpc
mc-discord-chat minecord twitch-chat advanced-backups textile-backup simple-backups fastback
geyser-fabric floodgate viafabricplus viafabric viaversion viabackwards multiconnect fabricproxy-lite fabricproxy
crossstitch proxy-compatible-forge e4mc mcwifipnp lan-server-properties world-host
autofish auto-fishing autorun auto-clicker-fabric-lite automodpack auto-third-person autotaglib auto-walk
inventory-hud inventoryhud inventory-tweaks inventory-totem totem-counter toggle-toggle-sprint-sneak better-toggle-sprint
hold-that-chunk itemphysic itemphysic-lite physics-mod physicsmod no-fog clear-fog clear-water clear-lava clear-skies
fullbright-fabric gamma-utils boosted-brightness true-darkness darkness light-overlay lightoverlay spawn-overlay
block-overlay overlay-loader-with-properties hit-range dont-hit-villagers attack-indicator crosshair-addons dynamic-crosshair
custom-crosshair-mod sneak-through-berries jump-over-fences step-up stepup autostep anti-ghost antighost crystal-carpets
item-model-fix cleancut clean-tooltips clean-f3 minimal-menu smooth-swapping smooth-scrolling smoothscroll scrollable-tooltips
smooth-gui smooth-chunk ixeris sspb satin-api midnightlib owo-lib forge-config-api-port forgeconfigapiport cristel-lib
library-ferret structure-gel-api structure-essentials sparse-structures lithostitched worldgen-patches mixintrace mixin-conflict-helper
mixinextras configlib completeconfig auto-config fiber libgui libblockattributes libnetworkstack cardinal-components-api
reach-entity-attributes step-height-entity-attribute player-ability-lib attributefix playerex data-attributes additional-entity-attributes
ambient-environment lambda-controls lambdafoxes kambrik kami-lib kirin-lib kiwi-lib sinytra-connector forgified-fabric-api
cupboard coroutil framework uteamcore u-team-core shetiphiancore shadowizardlib smartbrainlib azurelib-armor azurelib tslat-entity-status
aoa3 advent-of-ascension divinerpg orespawn chocolate-quest chocolate-quest-repoured tropicraft atum2 atum erebus
aquaculture-2 aquamirae alloyed additional-additions additional-structures aurelj adapaxels adventurez voidz nether-extension
dungeonz jobsaddon partyaddon earlystage smithee medievalish immersive-lanterns rpgz-lib libz tiered tieredz
snow-real-magic snow-under-trees snowy-spirit snowier-worlds winterly winter-wonder christmas-spirit festive-mobs halloween-spirit
spooky-doors hauntedmansion ghostly ghost ghosts ghost-blocks wraith-waystones legit-health impact-effects meteor-showers
meteorite-craft falling-meteors meteors future-versions future-horizons sigma-blocks lambda-redstone argon krypton-fnp
raven-mod ravens-and-crows vaporwave pyromancer pyrotech pyro-tools nodes inertia-damping inertial-elytra jigsaw-generator
jigsaw-structures astolfo-cat rise-of-the-tombs tenacious zeroday-survival exhibition-paintings wolframite huzzah
coffee-spawner coffee-delight aristocrats bleach sausage-and-bratwurst wurst-delight vape-and-smoke seppuku-sword
wdl-fix skyblocker skyhanni notenoughupdates skytils odin patcher dungeon-rooms-mod danker-skyblock
badlion feather-client-integration lunar-tweaks sk1er-hytils hytils-reborn levelhead keystrokes-mod reach-display cps-display
toggle-sneak perspective-mod motion-blur motionblur-mod bongo-cat hitdelayfix old-animations orangemarshalls-animations
anticheat-client anti-xray antixray anti-cheat grim-anticheat nocheatplus matrix-anticheat vulcan-integration
music-maker immersive-instruments baritone-sax xercamusic genshinstrument note-block-studio
`
  .trim()
  .split(/\s+/)
