/*
 * Drives the vault section through its rendered page, while the bridge answers the ipc channels
 * from a few variables that beforeEach sets anew. Handlers that log a request do so through take,
 * which also moves the revision of the status on, so that the next reading of the vault fetches
 * its lists again. A test sets status or isIdentified, calls show(), acts as a person would, and
 * then compares the page and the logged requests. To change the vault from outside, it sets the
 * variables again and awaits vault.reload.
 */
import type { ListedVaultEntry, VaultStatus } from '@loomdesk/ipc/areas/vault'
import { act, render, screen, within } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { beforeEach, expect, test } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import { ToastHost } from '../ui/index.ts'
import { vault } from './vault.ts'
import { entries, work } from './vault.fixture.ts'
import { VaultSection } from './VaultSection.tsx'

let status: VaultStatus
let listed: readonly ListedVaultEntry[]
let requests: [channel: string, request: unknown][]
let recoveryKey: string | null
let isIdentified: boolean

beforeEach(() => {
  status = { exists: true, locked: false, revision: '0' }
  listed = entries
  requests = []
  recoveryKey = null
  isIdentified = true
  // The revision has to change with each logged request, because the vault's read returns the view
  // it already has when the status is equal. After the first request the revision is '1', after
  // the second '2'.
  const take = (channel: string, request: unknown) => {
    requests.push([channel, request])
    status = { ...status, revision: String(requests.length) }
  }
  bridge.answer({
    'team:activeOrganization': { ok: false, error: 'offline', permissions: [] },
    'vault:status': () => status,
    'vault:list': () => [...listed],
    'vault:groupList': [work],
    'vault:create'(request) {
      // This goes first, as the next statement spreads the status that take has just given its new
      // revision.
      take('create', request)
      status = { ...status, exists: true, locked: false }
      recoveryKey = 'ab'.repeat(32)
      return { recoveryKey }
    },
    'vault:recoveryKey': () => recoveryKey,
    'vault:keepRecoveryKey'() {
      // Clearing the key alone would not reach the page: the status would be equal, and the old
      // view with the key in it would stay. Hence the new revision as well.
      recoveryKey = null
      status = { ...status, revision: 'kept' }
    },
    'vault:unlock'(request) {
      take('unlock', request)
      status = { ...status, locked: false }
    },
    'vault:identify'(request) {
      take('identify', request)
      // The answers for reveal and copy look at this flag when they are called, so both give the
      // secret from here on.
      isIdentified = true
    },
    'vault:upsert'(request) {
      take('upsert', request)
      return entries[0]!
    },
    'vault:delete'(request) {
      take('delete', request)
      // filter makes a new array, so the shared fixture stays whole for the other tests.
      listed = listed.filter(({ id }) => id !== request.id)
    },
    'vault:restore'(request) {
      take('restore', request)
      return entries[0]!
    },
    'vault:reveal': () => (isIdentified ? { value: 'line 1\nline 2' } : { identityNeeded: true }),
    'vault:copy': () => (isIdentified ? { clearsInSeconds: 30 } : { identityNeeded: true }),
  })
})

/**
 * The vault reading belongs to its module, not to a test, so it is reloaded here to take in the
 * status of this test. Whatever the first view depends on must be set before this call.
 */
async function show() {
  render(
    <>
      <VaultSection />
      <ToastHost />
    </>,
  )
  await act(vault.reload)
  return userEvent.setup()
}

/**
 * Both helpers wait for the element, so they can follow straight after a click whose outcome comes
 * later. A string has to match the whole name, while a pattern such as /^Router/ matches a row
 * whose name goes on after that word.
 */
const button = (name: RegExp | string) => screen.findByRole('button', { name })
const field = (label: string) => screen.findByLabelText(label)

test('a new vault asks twice for its password, and shows the recovery key until that is kept', async () => {
  status = { exists: false, locked: true, revision: '' }
  const user = await show()
  await user.type(await field('Master password'), 'long enough')
  // One letter short on purpose. The 'h' typed further down is added to what the field still holds
  // and makes it 'long enough', so this also shows that a refused attempt leaves the fields
  // filled.
  await user.type(await field('Master password once more'), 'long enoug')
  await user.click(await button('Create the vault'))
  await screen.findByText('The two passwords differ.')
  expect(requests).toEqual([])
  await user.type(await field('Master password once more'), 'h')
  await user.click(await button('Create the vault'))
  // The key of 64 characters is shown as eight groups of eight, with a space between them.
  await screen.findByText(/^(abababab ?){8}$/)
  await user.click(await button('I have kept it'))
  await screen.findByRole('searchbox', { name: 'Search secrets' })
})

test('the recovery key opens the vault as people copy it from paper', async () => {
  status = { exists: true, locked: true, revision: '' }
  const user = await show()
  await user.click(await button('Use the recovery key'))
  // Gives eight groups in capitals with two spaces between neighbours. The request must carry the
  // same 64 characters in lower case and without a space.
  await user.type(await field('Recovery key'), ' ABABABAB '.repeat(8))
  await user.click(await button('Unlock'))
  await screen.findByRole('searchbox', { name: 'Search secrets' })
  expect(requests).toEqual([['unlock', { password: 'ab'.repeat(32), recovery: true }]])
})

test('a secret keeps its last line feed, and its website is the origin of an address without https', async () => {
  const user = await show()
  await user.click(await button('Add a secret'))
  await user.click(await button('Save'))
  await screen.findByText('Give it a name.')
  // The refused save moves the focus to the missing name, which is why the next line can type
  // without a click.
  expect(document.activeElement).toBe(await field('Name'))
  await user.keyboard('Key')
  await user.click(await field('Secret'))
  await user.paste('line 1\nline 2\n')
  await user.click(await field('Website'))
  await user.paste('Shop.Example/login?next=1')
  await user.type(await field('Tags'), ' one, , two ')
  await user.click(await button('Save'))
  await screen.findByRole('searchbox', { name: 'Search secrets' })
  // The address had no scheme, capitals in its host, and a path with a query; what is left is the
  // origin in lower case. Of the three parts between the commas in ' one, , two ' the blank one is
  // dropped and the others are trimmed.
  expect(requests).toEqual([
    [
      'upsert',
      {
        name: 'Key',
        username: '',
        value: 'line 1\nline 2\n',
        origin: 'https://shop.example',
        environments: [],
        tags: ['one', 'two'],
        agentAllowed: false,
      },
    ],
  ])
})

// Three reasons to refuse: a scheme other than https, a name and password within the address, and
// a scheme that has no host at all.
test.each(['http://shop.example', 'https://ada:pw@shop.example', 'javascript:alert(1)'])(
  'the website %s is refused before anything is sent',
  async (website) => {
    const user = await show()
    await user.click(await button(/^Router/))
    await user.type(await field('Website'), website)
    await user.click(await button('Save'))
    await screen.findByText('Enter a whole address that begins with https://, or “*”.')
    expect(requests).toEqual([])
  },
)

test('an edit names the entry as it was seen, and sends no secret unless one was typed', async () => {
  const user = await show()
  await user.click(await button(/^Router/))
  await user.type(await field('Name'), ' 2')
  await user.click(await button('Save'))
  await screen.findByRole('searchbox', { name: 'Search secrets' })
  const { id, updatedAt } = entries[2]!
  // toMatchObject passes over fields that are not named here, so the absence of the secret needs
  // the check of its own that follows.
  expect(requests).toMatchObject([['upsert', { id, expectedUpdatedAt: updatedAt, name: 'Router 2' }]])
  expect(requests[0]![1]).not.toHaveProperty('value')
})

test('what the person is writing outlasts a moment in which the vault cannot be read', async () => {
  const user = await show()
  await user.click(await button('Add a secret'))
  await user.type(await field('Name'), 'Key')
  // Kept so that the channel can be put right again after the failure. It reads the variable when
  // called, just as the first handler does.
  const answer = { 'vault:status': () => status }
  bridge.answer({
    'vault:status'() {
      throw new Error('The disk is away')
    },
  })
  await act(vault.reload)
  await screen.findByText('The disk is away')
  bridge.answer(answer)
  await act(vault.reload)
  expect(await field('Name')).toHaveProperty('value', 'Key')
})

test('a search also finds what is in a folded group, and is still there after a look at it', async () => {
  const user = await show()
  await user.click(await button(/^Work/))
  // queryBy answers at once with null, whereas findBy would wait and then fail for an element that
  // is rightly absent.
  expect(screen.queryByRole('button', { name: /^Deploy/ })).toBeNull()
  await user.type(screen.getByRole('searchbox'), 'deploy')
  await user.click(await button(/^Deploy/))
  await user.click(await button('Secrets'))
  // The group is still folded, so the row can only be there because the search was kept. The focus
  // is back on the row that was opened.
  expect(document.activeElement).toBe(await button(/^Deploy/))
})

test('after a secret was deleted, the person can look for another one at once', async () => {
  const user = await show()
  await user.click(await button(/^Router/))
  await user.click(await button('Delete'))
  // The page has a Delete button too, so the confirming one is looked up within the dialog.
  await user.click(within(await screen.findByRole('dialog')).getByRole('button', { name: 'Delete' }))
  expect(await screen.findByRole('searchbox')).toBe(document.activeElement)
  const { id, updatedAt } = entries[2]!
  expect(requests).toEqual([['delete', { id, expectedUpdatedAt: updatedAt }]])
  expect(screen.queryByText('Router')).toBeNull()
})

test('an earlier secret is back with one press', async () => {
  const user = await show()
  await user.click(await button(/^Mail/))
  await user.click(await button('Bring back'))
  await screen.findByText('The earlier secret is back')
  // An entry may have several earlier secrets; the time at which one was replaced tells which is
  // meant.
  expect(requests).toEqual([['restore', { id: entries[1]!.id, replacedAt: entries[1]!.replacedAt[0] }]])
})

test('whoever wants to see a secret shows who they are, and nothing of it stays once the vault is locked', async () => {
  // The first reveal now answers that an identity is needed. Once the password is entered, the
  // secret has to appear without a second press on Show.
  isIdentified = false
  const user = await show()
  await user.type(screen.getByRole('searchbox'), 'ada')
  await user.click(await button('Show Mail'))
  await user.type(await field('Master password'), 'long enough{Enter}')
  await screen.findByText(/line 1\s+line 2/)
  // Reveal and copy are not logged by their handlers, so identify is the only request here.
  expect(requests).toEqual([['identify', { password: 'long enough', recovery: false }]])
  await user.click(await button('Copy Mail'))
  await screen.findByText('Copied. It leaves the clipboard in 30 seconds.')

  listed = entries.map((entry) => ({ ...entry, replacedAt: ['2027-01-03T10:00:00.000Z'] }))
  // Without a new revision the changed list above would not be read at all. The new replacedAt
  // tells the page that the secret it shows is out of date.
  status = { ...status, revision: 'replaced by an agent' }
  await act(vault.reload)
  expect(document.body.textContent).not.toMatch('line 1')
  await user.click(await button('Show Mail'))
  await screen.findByText(/line 1/)

  // A locked status makes the reading return no entries, so the name has to vanish along with the
  // secret.
  status = { exists: true, locked: true, revision: 'locked' }
  await act(vault.reload)
  await button('Unlock')
  expect(document.body.textContent).not.toMatch(/line 1|Mail/)
})
