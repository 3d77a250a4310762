/*
 * Tests the MCP settings through the whole settings page, with the calls to the backend answered
 * from variables in this file. Saving, installing and revoking change those variables, so the next
 * read returns the new state as a real store would. The tests act through roles and visible texts
 * and then look at the page or at what was saved.
 */
import type { McpCatalogEntry, McpServerEntry, McpServerStatus } from '@loomdesk/ipc/areas/mcp'
import { render, screen } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { beforeEach, expect, test } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import { AppStoreProvider } from '../sessions/index.ts'
import { SettingsPage } from '../settings/SettingsPage.tsx'
import './mcp.contribution.ts'

let servers: McpServerEntry[]
let statuses: McpServerStatus[]
/**
 * The names that were sent along with the last save, as the list was read before editing.
 */
let readNames: string[] | undefined
let isBroken: boolean
let isChromeReady: boolean

/**
 * The id has to be the one that the catalog treats specially, or the consent box and the check
 * would not appear.
 */
const chrome: McpCatalogEntry = {
  id: 'chrome-devtools-mcp',
  name: 'Chrome DevTools MCP',
  description: '',
  license: 'Apache-2.0',
  packageName: 'chrome-devtools-mcp',
  version: '1.1.1',
  command: 'npx',
  args: [],
  allowedEnv: [],
  requirements: ['Chrome 144+'],
}

beforeEach(() => {
  // Kept in a variable because the answer to revoking builds on it, with oauthConfigured turned
  // off.
  const tracker = { serverName: 'tracker', oauthSupported: true, oauthConfigured: true }
  servers = [
    { name: 'files', transport: 'stdio', command: 'uvx', args: ['files', '--root', '/my work'] },
    { name: 'tracker', transport: 'http', url: 'https://tracker.example/mcp' },
  ]
  statuses = [
    {
      serverName: 'files',
      oauthSupported: false,
      oauthConfigured: false,
      problem: { kind: 'not-found', program: 'uvx' },
    },
    tracker,
  ]
  isBroken = false
  isChromeReady = false
  bridge.answer({
    'mcp:settingsFile': '/data/servers.json',
    'mcp:list': () => {
      // Thrown while answering, so the page sees a failed call. The flag is read at each call,
      // which lets a test mend the file midway.
      if (isBroken) throw new Error('Invalid MCP settings at "/data/servers.json": mcpServers.a.transport: missing')
      return servers
    },
    'mcp:oauthStatus': () => statuses,
    'mcp:catalogList': [chrome],
    'mcp:chromeHealth': () => ({ status: isChromeReady ? 'ready' : 'closed' }),
    'mcp:catalogInstall'({ id }) {
      // Named after the catalog id, which is how the catalog recognises that the server has been
      // added.
      const server = { name: id, transport: 'stdio' as const, command: 'npx', args: [] }
      servers = [...servers, server]
      return server
    },
    'mcp:oauthRevoke': () => void (statuses = [{ ...tracker, oauthConfigured: false }]),
    'mcp:save': (saving) => {
      servers = saving.servers
      readNames = saving.readNames
    },
  })
})

/**
 * Can be called twice in one test to leave the settings and come back. What is kept outside the
 * components survives that.
 */
async function show() {
  const { unmount } = render(
    <AppStoreProvider>
      <SettingsPage section="mcp" />
    </AppStoreProvider>,
  )
  return { user: userEvent.setup(), unmount }
}

/**
 * Waits for the button to appear, which is needed because the cards and their data load
 * asynchronously.
 */
const button = (name: RegExp | string) => screen.findByRole('button', { name })

test('the list says what is missing, and a revoked sign-in is gone', async () => {
  const { user } = await show()
  await button(/^files.*Not found: uvx$/)
  await user.click(await button('Revoke'))
  await screen.findByText('MCP authorization revoked')
  // Gone because the statuses were read again, not because the row hid it.
  expect(screen.queryByRole('button', { name: 'Revoke' })).toBeNull()
})

test('arguments are edited one by one, what was typed survives a look elsewhere, and leaving asks', async () => {
  const { user, unmount } = await show()
  await user.click(await button(/^files/))
  // Removes "--root", the second of the three arguments.
  await user.click(await button('Remove argument 2'))
  await user.click(await button('Add an argument'))
  // Typed without clicking a field first, so this also shows that a new argument gets the focus.
  // The two blanks must survive.
  await user.keyboard('a  b')
  // Leaving keeps the draft because its fields differ from those first read.
  unmount()
  await show()
  await screen.findByText('Not saved yet')
  // Going back with unsaved changes asks first. Cancelling stays on the page, so the Save after it
  // still has the edits.
  await user.click(await button('MCP servers'))
  await user.click(await button('Cancel'))
  await user.click(await button('Save'))
  await button(/^files/)
  expect(servers[0]).toMatchObject({ name: 'files', args: ['files', '/my work', 'a  b'] })
  expect(readNames).toEqual(['files', 'tracker'])
})

test('a command is taken apart as instructions give it, and Enter begins the next argument', async () => {
  const { user } = await show()
  await user.click(await button('Add a server'))
  await user.type(screen.getByRole('textbox', { name: 'Name' }), 'own')
  await user.click(screen.getByRole('textbox', { name: 'Program' }))
  // Pasting gives the program node and three arguments. Quotes around a part are dropped with its
  // blanks kept, backslashes stay, and the lone apostrophe in "it's" does not open a quotation.
  await user.paste(String.raw`node "my server.mjs" --root='C:\my work' it's`)
  await user.click(await screen.findByRole('textbox', { name: 'Argument 2' }))
  // The first Enter adds argument 3, which gets "a  b", and the second adds an empty argument 4
  // before "it's". Removing argument 4 leaves the four that are expected.
  await user.keyboard('{Enter}a  b{Enter}')
  await user.click(await button('Remove argument 4'))
  await user.click(await button('Save'))
  await button(/^own/)
  const args = ['my server.mjs', String.raw`--root=C:\my work`, 'a  b', "it's"]
  expect(servers[2]).toMatchObject({ command: 'node', args })
})

// These are typed, not pasted, for a server that already has arguments. Blanks in the program must
// not split it, and the arguments must stay as they were.
test.each(['/my tools/server --safe', String.raw`C:\My Tools\server.exe`, 'uvx'])(
  'the program %s stays as it was typed',
  async (command) => {
    const { user } = await show()
    await user.click(await button(/^files/))
    await user.clear(screen.getByRole('textbox', { name: 'Program' }))
    await user.type(screen.getByRole('textbox', { name: 'Program' }), command)
    // Enter in the field saves, and the list that follows shows that it worked.
    await user.keyboard('{Enter}')
    await button(/^files/)
    expect(servers[0]).toMatchObject({ command, args: ['files', '--root', '/my work'] })
  },
)

test('a new server needs a name of its own and a whole address', async () => {
  const { user } = await show()
  await user.click(await button('Add a server'))
  await user.click(screen.getByRole('radio', { name: 'Address' }))
  // Differs from the stored "tracker" only in its capital, which still counts as the same name.
  await user.type(screen.getByRole('textbox', { name: 'Name' }), 'Tracker')
  await user.type(screen.getByRole('textbox', { name: 'Address' }), 'shop.example')
  await user.click(await button('Save'))
  await screen.findByText('There already is a server called “tracker”.')
  // Makes the name Tracker2. The message about the address then appears without another click on
  // Save, because the fields are checked as they change after the first attempt.
  await user.type(screen.getByRole('textbox', { name: 'Name' }), '2')
  await screen.findByText(/Enter the whole address/)
  await user.clear(screen.getByRole('textbox', { name: 'Address' }))
  await user.type(screen.getByRole('textbox', { name: 'Address' }), 'https://shop.example/mcp')
  await user.click(await button('Save'))
  await button(/^Tracker2/)
  // Compares the complete entry, so a command or arguments left over from the other transport
  // would fail the test.
  expect(servers[2]).toEqual({ name: 'Tracker2', transport: 'http', url: 'https://shop.example/mcp', disabled: false })
})

test('a broken file is named, and read again once it is mended', async () => {
  isBroken = true
  const { user } = await show()
  await screen.findByText(/mcpServers\.a\.transport: missing/)
  isBroken = false
  // The flag alone changes nothing on the page; the list is read again on this click.
  await user.click(await button('Try again'))
  expect(await button(/^files/)).toBeTruthy()
})

test('agents get the person’s own Chrome only once the person has said so and it is ready', async () => {
  const { user } = await show()
  const isDisabled = async () => (await button('Install')).hasAttribute('disabled')
  await user.click(await screen.findByRole('checkbox', { name: /may connect to my Chrome/ }))
  await user.click(await button('Check'))
  await screen.findByText(/allow remote debugging/)
  // Consent has been given, but Chrome is not ready, and both are needed.
  expect(await isDisabled()).toBe(true)
  isChromeReady = true
  // Being ready is noticed only through another check.
  await user.click(await button('Check'))
  await screen.findByText('Chrome is ready.')
  expect(await isDisabled()).toBe(false)
  await user.click(await button('Install'))
  await button(/^chrome-devtools-mcp/)
  // The catalog had this one entry, so nothing is left to install once the server is in the list.
  expect(screen.queryByRole('button', { name: 'Install' })).toBeNull()
})
