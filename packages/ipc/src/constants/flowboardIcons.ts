/** Where the icons come from: line icons in the colour of the text, and pictures in colours of their own. */
export type FlowboardIconCollection = 'ph' | 'fluent-emoji-flat'

/** The icons that boards can use. `tools/flowboardIcons.ts` cuts out their pictures: run it after a change. */
export const FLOWBOARD_ICON_NAMES: Readonly<Record<FlowboardIconCollection, readonly string[]>> = {
  ph: split(`
    user user-circle user-gear user-plus user-check users users-three identification-card student baby robot person
    handshake hands-clapping hand-pointing hand-palm thumbs-up thumbs-down smiley smiley-sad heart star crown
    chat chat-circle chat-dots chats envelope envelope-open paper-plane-tilt phone phone-call headset megaphone bell
    broadcast rss at hash link link-break share-network translate question info warning warning-circle check check-circle
    checks x x-circle prohibit plus plus-circle minus minus-circle equals percent asterisk
    arrow-up arrow-down arrow-left arrow-right arrow-up-right arrow-down-right arrow-clockwise arrow-counter-clockwise
    arrows-clockwise arrows-left-right arrows-down-up arrows-split arrows-merge arrows-out arrows-in arrow-circle-up
    arrow-circle-down arrow-circle-left arrow-circle-right arrow-square-in arrow-square-out swap shuffle repeat
    play pause stop record skip-forward skip-back fast-forward rewind power sign-in sign-out export download upload
    file file-text file-code file-csv file-pdf file-image file-video file-audio file-zip file-lock file-plus files
    folder folder-open folder-lock folder-plus folders archive clipboard clipboard-text note note-pencil notebook notepad
    article newspaper book book-open books bookmark scroll certificate receipt invoice paperclip stamp signature
    database hard-drive hard-drives cpu memory graphics-card circuitry computer-tower desktop laptop monitor
    device-mobile device-tablet devices keyboard mouse printer webcam usb plug plugs plugs-connected battery-full
    cloud cloud-arrow-up cloud-arrow-down cloud-check cloud-slash network network-slash wifi-high bluetooth cell-tower
    globe globe-hemisphere-west browser browsers app-window terminal terminal-window code code-block brackets-curly
    function binary bug bug-beetle git-branch git-commit git-diff git-fork git-merge git-pull-request tree-structure
    tree-view graph flow-arrow stack queue table rows columns kanban list list-bullets list-checks list-numbers
    cube package shipping-container puzzle-piece shapes circle square triangle hexagon diamond circles-four
    lock lock-open lock-key key keyhole password fingerprint shield shield-check shield-warning detective vault
    eye eye-slash magnifying-glass funnel sort-ascending sort-descending sliders sliders-horizontal gear gear-six wrench
    hammer screwdriver toolbox broom trash recycle scissors pencil pen paint-brush palette eraser ruler magic-wand
    clock clock-countdown alarm timer hourglass calendar calendar-check calendar-plus calendar-x clock-clockwise
    chart-bar chart-line chart-line-up chart-line-down chart-pie chart-donut chart-scatter trend-up trend-down gauge
    speedometer pulse presentation-chart ranking target crosshair strategy path steps flag flag-checkered
    map-pin map-trifold compass signpost navigation-arrow road-horizon traffic-cone traffic-signal
    money coins coin currency-dollar currency-eur credit-card wallet bank piggy-bank hand-coins cash-register calculator
    shopping-cart shopping-bag storefront basket tag ticket barcode qr-code gift truck airplane train car bicycle boat
    house building building-office buildings factory warehouse hospital city door door-open bridge crane
    briefcase suitcase graduation-cap chalkboard-teacher gavel scales first-aid heartbeat stethoscope pill syringe
    flask test-tube microscope atom dna brain lightbulb lightning fire drop leaf plant tree sun moon snowflake
    thermometer wind mountains planet rocket rocket-launch trophy medal confetti cake coffee fork-knife
    image images camera video-camera film-strip microphone speaker-high music-note headphones television game-controller
    cards dice-five cookie umbrella anchor lifebuoy magnet sparkle infinity sigma
  `),
  'fluent-emoji-flat': split(`
    grinning-face smiling-face-with-smiling-eyes face-with-tears-of-joy thinking-face neutral-face confused-face
    worried-face crying-face angry-face exploding-head partying-face nerd-face smiling-face-with-sunglasses
    sleeping-face robot ghost alien skull speech-balloon thought-balloon left-speech-bubble zzz red-heart orange-heart
    yellow-heart green-heart blue-heart purple-heart broken-heart hundred-points collision sparkles star glowing-star
    check-mark-button check-mark cross-mark cross-mark-button warning no-entry prohibited stop-sign information
    red-question-mark red-exclamation-mark plus minus recycling-symbol infinity
    red-circle orange-circle yellow-circle green-circle blue-circle purple-circle brown-circle black-circle white-circle
    red-square orange-square yellow-square green-square blue-square purple-square
    keycap-0 keycap-1 keycap-2 keycap-3 keycap-4 keycap-5 keycap-6 keycap-7 keycap-8 keycap-9 keycap-10
    right-arrow left-arrow up-arrow down-arrow counterclockwise-arrows-button play-button pause-button stop-button
    laptop desktop-computer keyboard computer-mouse printer mobile-phone telephone television camera video-camera
    floppy-disk optical-disk battery electric-plug satellite-antenna light-bulb flashlight magnifying-glass-tilted-left
    file-folder open-file-folder card-index-dividers card-file-box file-cabinet clipboard page-facing-up memo
    spiral-notepad notebook books open-book bookmark newspaper scroll receipt label paperclip pushpin round-pushpin
    envelope e-mail incoming-envelope inbox-tray outbox-tray package postbox megaphone loudspeaker bell
    locked unlocked key old-key shield link chains magnet gear wrench hammer hammer-and-wrench screwdriver toolbox
    nut-and-bolt brick ladder broom wastebasket scissors pencil pen paintbrush artist-palette straight-ruler
    calendar spiral-calendar alarm-clock stopwatch hourglass-done hourglass-not-done
    bar-chart chart-increasing chart-decreasing abacus balance-scale bullseye compass world-map triangular-flag
    chequered-flag money-bag coin dollar-banknote euro-banknote credit-card gem-stone shopping-cart shopping-bags
    wrapped-gift ticket delivery-truck automobile bus train airplane rocket ship bicycle ambulance construction
    house office-building factory school hospital bank convenience-store building-construction cityscape
    globe-with-meridians globe-showing-europe-africa sun cloud cloud-with-rain high-voltage snowflake fire droplet rainbow
    crescent-moon seedling potted-plant deciduous-tree evergreen-tree four-leaf-clover sunflower
    bug lady-beetle honeybee butterfly turtle snail cat-face dog-face unicorn whale octopus penguin owl fox
    test-tube petri-dish microscope telescope dna stethoscope pill syringe alembic
    trophy 1st-place-medal 2nd-place-medal 3rd-place-medal party-popper balloon birthday-cake crown graduation-cap
    puzzle-piece video-game game-die crystal-ball magic-wand hot-beverage pizza red-apple
  `),
}

/**
 * One entry of the catalogue, derived from a bare name in `FLOWBOARD_ICON_NAMES`. The id tells
 * icons apart, the name does not: "robot" is in both collections, so `ph:robot` and
 * `fluent-emoji-flat:robot` are two entries with the same name.
 */
export interface FlowboardIcon {
  /** As a box names it: "ph:git-branch". */
  id: string
  /** In words: "git branch". */
  name: string
  /**
   * Repeats the part of the id before the colon, so that a search can keep to one collection
   * without taking ids apart.
   */
  collection: FlowboardIconCollection
}

/**
 * Built once, when the module loads: all of `ph` in the order of its list, then all of
 * `fluent-emoji-flat`. Search results keep this order, so moving a name in a list moves it there,
 * too. Under `ph`, "arrow-up-right" becomes the id "ph:arrow-up-right" with the name "arrow up
 * right". The cast is needed because `Object.entries` gives its keys the type `string`.
 */
export const FLOWBOARD_ICON_CATALOG: readonly FlowboardIcon[] = Object.entries(FLOWBOARD_ICON_NAMES).flatMap(
  ([collection, names]) =>
    names.map((name) => ({
      id: `${collection}:${name}`,
      name: name.replaceAll('-', ' '),
      collection: collection as FlowboardIconCollection,
    })),
)

/**
 * Ids in full, with their collection, for a lookup that does not walk the catalogue. It is filled
 * while the module loads, so it has to stay below the catalogue, and it would not notice an icon
 * that is added to the catalogue later.
 */
const known = new Set(FLOWBOARD_ICON_CATALOG.map(({ id }) => id))

/**
 * Takes an id only as the catalogue spells it, with its collection and its hyphens.
 * "ph:git-branch" passes, while "git-branch", "ph:git branch" and "PH:git-branch" do not. The
 * collection has to be the right one as well: "hammer-and-wrench" is known under
 * `fluent-emoji-flat` but not under `ph`.
 */
export function isFlowboardIconId(id: string): boolean {
  return known.has(id)
}

/** Finds the icons whose names hold every word of the query, in the order of the catalogue. An empty one finds all. */
export function searchFlowboardIcons(query: string, collection?: FlowboardIconCollection): FlowboardIcon[] {
  // Names are in lower case, so the query has to be as well. Its words may come in any order and
  // may be parts of words: " Folder  OPEN " becomes "folder" and "open", which finds "folder open"
  // in `ph` and "open file folder" in `fluent-emoji-flat`. A query of nothing but spaces leaves no
  // words, and `every` is true for none, so only the collection still narrows the result. The
  // array is new, but its icons are the catalogue's own objects: whoever changes one changes it
  // for later searches, too.
  const words = split(query.toLowerCase())
  return FLOWBOARD_ICON_CATALOG.filter(
    (icon) =>
      (collection === undefined || icon.collection === collection) && words.every((word) => icon.name.includes(word)),
  )
}

/**
 * Cuts both the lists of names above and what a person searches for. It has to remain a function
 * declaration: the lists call it while the module loads, before this line is reached, and a
 * `const` would not be ready by then.
 */
function split(text: string): string[] {
  // The lists begin and end with a line break, so cutting "\n user bug\n" gives "", "user", "bug"
  // and "". Without the filter the empty pieces would become icons with the id "ph:". Empty text
  // gives an empty array. Case, order and duplicates stay as they are.
  return text.split(/\s+/).filter((word) => word !== '')
}
