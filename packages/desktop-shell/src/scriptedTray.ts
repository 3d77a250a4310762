/*
 * Shows a tray icon through a child process and talks with it in lines of text. Wishes go in as
 * JSON, a menu or a notification; out come a first line that means ready, and then presses such as
 * `icon`, `item 2` or `notification 1`. `openScriptedTray` keeps the current menu, the waiting
 * notification callback and whether the tray is open, and turns presses into callbacks. The
 * scripts for macOS and Windows speak this protocol and quit when their input ends.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { createInterface } from 'node:readline'
import type { ShellNotification, Tray, TrayItem, TrayOptions } from './shell.ts'

/** A program that shows the icon for as long as its input is open. */
export type TrayProgram = readonly [program: string, ...parameters: string[]]

/** What the program is told, one line each. */
type Wish =
  | { menu: string[]; /** The places of those that cannot be chosen. */ off: number[] }
  | { notification: number; title: string; body: string }

/** The icon of a desktop that only its own programs can reach. */
export async function openScriptedTray(options: TrayOptions, [program, ...parameters]: TrayProgram): Promise<Tray> {
  const { title, icon, onClick, onLost } = options
  // Title and icon travel in the environment because the scripts need them before they read their
  // first wish. Errors are ignored rather than piped, since a pipe that nobody empties could fill
  // up and block the program.
  const child = spawn(program, parameters, {
    stdio: ['pipe', 'pipe', 'ignore'],
    windowsHide: true,
    env: { ...process.env, LOOMDESK_TRAY: JSON.stringify({ title, icon }) },
  })
  // Writing to a program that has just died raises an error on this stream, and without a listener
  // that would end the application. The death itself is noticed through `ended`.
  child.stdin.on('error', () => {})
  const lines = createInterface({ input: child.stdout })
  // A program that cannot be started gives `error`, perhaps without an `exit`. Both resolve, so
  // this promise never rejects.
  const ended = new Promise<void>((resolve) => {
    child.once('error', () => resolve())
    child.once('exit', () => resolve())
  })
  // Whatever the first line says counts as ready. A program that ends before it gives the
  // rejection below.
  const isReady = await Promise.race([once(lines, 'line').then(() => true), ended.then(() => false)])
  if (!isReady) throw new Error(`${program} shows no icon.`)

  let isOpen = true
  let menu: readonly TrayItem[] = []
  let count = 0
  const presses = new Map<number, () => void>()
  // JSON escapes line breaks inside texts, so a notification of several lines still arrives as one
  // line.
  const tell = (wish: Wish) => child.stdin.write(`${JSON.stringify(wish)}\n`)
  lines.on('line', (line) => {
    const [what, number = ''] = line.split(' ')
    // A place refers to the menu that was set last. Separators and places outside it are ignored
    // below.
    const item = menu[Number(number)]
    if (what === 'icon') onClick()
    else if (what === 'item' && item !== undefined && item !== 'separator') item.onClick?.()
    else if (what === 'notification') presses.get(Number(number))?.()
  })
  // `close` clears `isOpen` first, so an end that the application wanted is not told as a loss.
  const lose = () => {
    if (isOpen) onLost()
    isOpen = false
  }
  // A promise remembers that it has resolved, so a program that died right after its first line is
  // noticed here too.
  void ended.then(lose)
  const tray: Tray = {
    isVisible: async () => isOpen,
    setMenu(next) {
      menu = next
      // Separators go as empty labels so that places stay the same on both sides. Show, a
      // separator and a Quit without `onClick` give three labels and `off: [2]`.
      tell({
        menu: next.map((item) => (item === 'separator' ? '' : item.label)),
        off: next.flatMap((item, index) => (item === 'separator' || item.onClick ? [] : index)),
      })
    },
    async notify({ onClick: onPress, ...texts }: ShellNotification) {
      // Just the latest notification can be pressed. If number 1 had a callback and number 2 has
      // none, a late `notification 1` finds nothing.
      presses.clear()
      // Counting starts at 1 because the Windows script takes a wish whose number is 0 for a menu.
      count++
      if (onPress) presses.set(count, onPress)
      tell({ notification: count, ...texts })
    },
    // This ends the input instead of killing the program, which gives the scripts the chance to
    // take their icon away.
    close() {
      isOpen = false
      child.stdin.end()
    },
  }
  tray.setMenu(options.menu)
  return tray
}

// An icon of macOS opens its menu, and its notifications tell nobody that they were pressed.
const macScript = `
ObjC.import('Cocoa')
function run() {
  const current = Application.currentApplication()
  current.includeStandardAdditions = true
  const read = (text) => JSON.parse(ObjC.unwrap(text))
  const options = read($.NSProcessInfo.processInfo.environment.objectForKey('LOOMDESK_TRAY'))
  const input = $.NSFileHandle.fileHandleWithStandardInput
  const output = $.NSFileHandle.fileHandleWithStandardOutput
  const tell = (line) => output.writeData($(line + '\\n').dataUsingEncoding($.NSUTF8StringEncoding))
  const application = $.NSApplication.sharedApplication
  application.setActivationPolicy($.NSApplicationActivationPolicyAccessory)
  const icon = $.NSStatusBar.systemStatusBar.statusItemWithLength($.NSVariableStatusItemLength)
  const image = $.NSImage.alloc.initWithContentsOfFile(options.icon)
  image.setSize($.NSMakeSize(18, 18))
  image.setTemplate(true)
  icon.button.setImage(image)
  icon.button.setToolTip(options.title)
  let rest = ''
  const follow = (wish) => {
    if (!wish.menu) return void current.displayNotification(wish.body, { withTitle: wish.title })
    const menu = $.NSMenu.alloc.init
    menu.setAutoenablesItems(false)
    wish.menu.forEach((label, index) => {
      if (!label) return menu.addItem($.NSMenuItem.separatorItem)
      const item = menu.addItemWithTitleActionKeyEquivalent(label, 'press:', '')
      item.setEnabled(!wish.off.includes(index))
      item.setTarget(handler)
      item.setTag(index)
    })
    icon.setMenu(menu)
  }
  ObjC.registerSubclass({
    name: 'LoomDeskTray',
    methods: {
      'press:': { types: ['void', ['id']], implementation: (item) => tell('item ' + item.tag) },
      'read:': {
        types: ['void', ['id']],
        implementation() {
          const data = input.availableData
          if (Number(data.length) === 0) return application.terminate(null)
          const text = ObjC.unwrap($.NSString.alloc.initWithDataEncoding(data, $.NSUTF8StringEncoding))
          const lines = (rest + text).split('\\n')
          rest = lines.pop()
          for (const line of lines) follow(JSON.parse(line))
          input.waitForDataInBackgroundAndNotify
        },
      },
    },
  })
  const handler = $.LoomDeskTray.alloc.init
  $.NSNotificationCenter.defaultCenter.addObserverSelectorNameObject(
    handler, 'read:', $.NSFileHandleDataAvailableNotification, input)
  input.waitForDataInBackgroundAndNotify
  tell('ready')
  application.run
}`

/**
 * The icon's events need the message loop of `Run`, which holds the thread, so input is read
 * asynchronously and a timer looks every 100 ms whether a line is there. One tick handles all
 * lines that have come. A null line means that the input has ended: the icon is disposed of and
 * the loop left. Only the left button tells `icon`, and the click handlers find their place in the
 * item's `Tag`.
 */
const windowsScript = `
Add-Type -AssemblyName System.Windows.Forms, System.Drawing
$options = $env:LOOMDESK_TRAY | ConvertFrom-Json
function Tell($line) { [Console]::Out.WriteLine($line); [Console]::Out.Flush() }
$icon = New-Object Windows.Forms.NotifyIcon
$icon.Icon = [Drawing.Icon]::FromHandle((New-Object Drawing.Bitmap $options.icon).GetHicon())
$icon.Text = $options.title
$icon.Visible = $true
$icon.add_MouseClick({ if ($_.Button -eq 'Left') { Tell 'icon' } })
$icon.add_BalloonTipClicked({ Tell "notification $script:notification" })
$reader = New-Object IO.StreamReader ([Console]::OpenStandardInput()), (New-Object Text.UTF8Encoding $false)
$script:reading = $reader.ReadLineAsync()
function Follow($wish) {
  if ($wish.notification) {
    $script:notification = $wish.notification
    $icon.ShowBalloonTip(10000, $wish.title, $wish.body, 'None')
    return
  }
  $menu = New-Object Windows.Forms.ContextMenuStrip
  for ($index = 0; $index -lt $wish.menu.Count; $index++) {
    if ($wish.menu[$index]) {
      $item = $menu.Items.Add($wish.menu[$index])
      $item.Tag = $index
      $item.Enabled = $wish.off -notcontains $index
      $item.add_Click({ Tell "item $($this.Tag)" })
    } else { [void]$menu.Items.Add('-') }
  }
  $icon.ContextMenuStrip = $menu
}
$timer = New-Object Windows.Forms.Timer
$timer.Interval = 100
$timer.add_Tick({
  while ($script:reading.IsCompleted) {
    $line = $script:reading.Result
    if ($null -eq $line) { $icon.Dispose(); [Windows.Forms.Application]::Exit(); return }
    Follow ($line | ConvertFrom-Json)
    $script:reading = $reader.ReadLineAsync()
  }
})
$timer.Start()
Tell 'ready'
[Windows.Forms.Application]::Run()`

/**
 * With the script given by `-e`, standard input stays free for the wishes.
 */
export const macTray: TrayProgram = ['osascript', '-l', 'JavaScript', '-e', macScript]

/**
 * `-EncodedCommand` takes Base64 of UTF-16LE text, which spares the script's quotes and line
 * breaks any escaping on the command line. Windows Forms needs the single-threaded apartment of
 * `-STA`.
 */
export const windowsTray: TrayProgram = [
  'powershell.exe',
  '-NoProfile',
  '-NonInteractive',
  '-STA',
  '-EncodedCommand',
  Buffer.from(windowsScript, 'utf16le').toString('base64'),
]
