/*
 * Shows an icon with a menu in a Linux panel and sends notifications, all over one session bus
 * connection. The icon and the menu are objects offered on the bus: the panel reads their
 * properties and calls their methods, which answer from the menu as it is at that moment. Signals
 * from the bus say when a panel comes or goes. A panel that comes gets the icon registered again,
 * while a loss starts a timer that ends in onLost if nothing is visible by then.
 */
import { dirname } from 'node:path'
import { SessionBus, type Typed } from './sessionBus.ts'
import type { ShellNotification, Tray, TrayItem, TrayOptions } from './shell.ts'

const WATCHER = 'org.kde.StatusNotifierWatcher'
const watcher = { destination: WATCHER, path: '/StatusNotifierWatcher', interface: WATCHER }
const NOTIFICATIONS = 'org.freedesktop.Notifications'
const notifications = {
  destination: NOTIFICATIONS,
  path: '/org/freedesktop/Notifications',
  interface: NOTIFICATIONS,
}
const ITEM = 'org.kde.StatusNotifierItem'
const MENU = 'com.canonical.dbusmenu'
const menuPath = '/MenuBar'

/**
 * The icon in the panel of a Linux desktop. It appears as soon as there is a panel, and again when that has restarted, which
 * takes a second or two.
 */
export async function openBusTray(options: TrayOptions, { giveUpAfterMs = 10_000 } = {}): Promise<Tray> {
  const bus = await SessionBus.connect()
  const tray = new BusTray(bus, options, giveUpAfterMs)
  try {
    await tray.start()
    return tray
  } catch (error) {
    // A start that failed halfway would otherwise leave the connection open and perhaps a timer
    // running.
    tray.close()
    throw error
  }
}

class BusTray implements Tray {
  readonly #bus: SessionBus
  readonly #options: TrayOptions
  readonly #giveUpAfterMs: number
  #menu: readonly TrayItem[]
  /**
   * Goes up with each setMenu and is sent with both the signal and the layout, so a panel can tell
   * a new layout from one it has.
   */
  #menuRevision = 1
  /**
   * Click handlers of notifications, by the number that Notify returned. An entry goes when its
   * notification is pressed or closed.
   */
  readonly #presses = new Map<number, () => void>()
  /**
   * There is one timer at most: a further loss clears it and starts the wait anew.
   */
  #missing: NodeJS.Timeout | undefined
  #isClosed = false

  constructor(bus: SessionBus, options: TrayOptions, giveUpAfterMs: number) {
    this.#bus = bus
    this.#options = options
    this.#giveUpAfterMs = giveUpAfterMs
    this.#menu = options.menu
    void bus.ended.then(() => this.#watchForPanel())
  }

  async start(): Promise<void> {
    // Both objects must be on offer before the registration, as the panel may read them as soon as
    // it hears of the icon.
    this.#offerIcon()
    this.#offerMenu()
    await this.#bus.listen('org.freedesktop.DBus', 'NameOwnerChanged', (name: string, _: string, owner: string) => {
      if (name !== WATCHER) return
      // An empty owner means that the name has been given up. A new owner knows nothing of earlier
      // registrations, so the icon is registered again.
      if (owner) void this.#register()
      else this.#watchForPanel()
    })
    // The panel can go while what collects its icons stays.
    await this.#bus.listen(WATCHER, 'StatusNotifierHostUnregistered', () => this.#watchForPanel())
    await this.#bus.listen(NOTIFICATIONS, 'ActionInvoked', (id: number) => {
      this.#presses.get(id)?.()
      this.#presses.delete(id)
    })
    await this.#bus.listen(NOTIFICATIONS, 'NotificationClosed', (id: number) => void this.#presses.delete(id))
    // Comes after the listeners: a panel that is already running gets the icon here, and one that
    // starts in the meantime is noticed by its signal.
    await this.#register()
  }

  async isVisible(): Promise<boolean> {
    try {
      // Asks whether any panel shows icons, not whether it shows this one. A failed call counts as
      // no.
      return (await this.#bus.readProperty(watcher, 'IsStatusNotifierHostRegistered')) === true
    } catch {
      return false
    }
  }

  setMenu(menu: readonly TrayItem[]): void {
    this.#menu = menu
    this.#menuRevision++
    // The last 0 names the menu itself, so the panel reads the whole layout again.
    this.#bus.emit(menuPath, MENU, 'LayoutUpdated', 'ui', this.#menuRevision, 0)
  }

  async notify({ title, body, onClick }: ShellNotification): Promise<void> {
    const { icon, title: application } = this.#options
    // The action named "default" stands for a press on the notification itself. Without onClick
    // none is offered.
    const actions = onClick ? ['default', ''] : []
    const message = [application, 0, icon, title, body, actions, [], -1]
    const [id] = await this.#bus.call(notifications, 'Notify', 'susssasa{sv}i', ...message)
    if (onClick) this.#presses.set(id as number, onClick)
  }

  close(): void {
    // Set before the bus closes, so that the end of the connection does not start another wait for
    // a panel.
    this.#isClosed = true
    clearTimeout(this.#missing)
    this.#bus.close()
  }

  async #register(): Promise<void> {
    try {
      await this.#bus.call(watcher, 'RegisterStatusNotifierItem', 's', this.#bus.name)
    } catch {
      // There is no panel yet. It announces itself on the bus when it starts.
    }
  }

  #watchForPanel(): void {
    clearTimeout(this.#missing)
    if (this.#isClosed) return
    this.#missing = setTimeout(async () => {
      // A panel that came back in time makes this check pass without a call. The second condition
      // covers a close during the wait for the answer.
      if (!(await this.isVisible()) && !this.#isClosed) this.#options.onLost()
    }, this.#giveUpAfterMs)
  }

  #offerIcon(): void {
    const { icon, title, onClick } = this.#options
    this.#bus.offer('/StatusNotifierItem', ITEM, {
      properties: () => ({
        Category: ['s', 'ApplicationStatus'],
        Id: ['s', title],
        Title: ['s', title],
        Status: ['s', 'Active'],
        WindowId: ['i', 0],
        // Panels take a path for a name, too. Some look only in the folder that is named beside it.
        IconName: ['s', icon],
        IconThemePath: ['s', dirname(icon)],
        ToolTip: ['(sa(iiay)ss)', ['', [], title, '']],
        ItemIsMenu: ['b', false],
        Menu: ['o', menuPath],
      }),
      methods: { Activate: onClick, SecondaryActivate: onClick, ContextMenu() {}, Scroll() {} },
    })
  }

  #offerMenu(): void {
    this.#bus.offer(menuPath, MENU, {
      properties: () => ({
        Version: ['u', 3],
        Status: ['s', 'normal'],
        TextDirection: ['s', 'ltr'],
        IconThemePath: ['as', []],
      }),
      methods: {
        GetLayout: (parent: number) => {
          // Only the menu itself has children. With three items, parent 0 yields the items 1, 2
          // and 3, while parent 2 yields its own properties and an empty list.
          const items = parent === 0 ? this.#menu.map((_, index) => this.#describe(index + 1)) : []
          const children = items.map((item) => ['(ia{sv}av)', [...item, []]])
          const properties = parent === 0 ? [['children-display', ['s', 'submenu']]] : this.#describe(parent)[1]
          return ['u(ia{sv}av)', this.#menuRevision, [parent, properties, children]]
        },
        GetGroupProperties: (ids: number[]) => {
          // An empty list of ids asks for every item.
          const wanted = ids.length > 0 ? ids : this.#menu.map((_, index) => index + 1)
          return ['a(ia{sv})', wanted.map((id) => this.#describe(id))]
        },
        GetProperty: (id: number, name: string) => {
          const [, property] = this.#describe(id)[1].find(([known]) => known === name) ?? []
          // Properties left out by #describe end here too, such as "enabled" of an item that can
          // be clicked.
          if (!property) throw new Error(`The menu item ${id} has no "${name}".`)
          return ['v', property]
        },
        Event: (id: number, event: string) => this.#press(id, event),
        EventGroup: (events: [number, string][]) => {
          for (const [id, event] of events) this.#press(id, event)
          return ['ai', []]
        },
        AboutToShow: () => ['b', false],
        AboutToShowGroup: () => ['aiai', [], []],
      },
    })
  }

  /** Items are known by their place, from 1 on: 0 is the menu itself. */
  #describe(id: number): [id: number, properties: [string, Typed][]] {
    const item = this.#menu[id - 1]
    if (item === undefined) return [id, []]
    if (item === 'separator') return [id, [['type', ['s', 'separator']]]]
    // A single underscore marks the letter that chooses the item.
    const label: [string, Typed] = ['label', ['s', item.label.replaceAll('_', '__')]]
    // An item without a handler is greyed out. The property is sent only then, since items count
    // as enabled without it.
    return [id, item.onClick ? [label] : [label, ['enabled', ['b', false]]]]
  }

  #press(id: number, event: string): void {
    const item = this.#menu[id - 1]
    // Panels report other events as well, such as hovering, which do nothing here. Neither does a
    // number beyond the menu's end.
    if (event === 'clicked' && item !== undefined && item !== 'separator') item.onClick?.()
  }
}
