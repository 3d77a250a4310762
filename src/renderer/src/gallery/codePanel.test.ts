/*
 * Drives the panel beside the conversation through two whole tasks, by touch on a phone and by
 * keyboard on a desktop: editing and saving a file, then commenting on a line and committing ten
 * files. The bridge answers in place of the real file system and git, from variables of the test
 * that its handlers also change. The tests therefore act on the page and afterwards read in those
 * variables what has reached the other side.
 */
import type { EventEnvelope } from '@loomdesk/ipc'
import { expect, test } from 'vitest'
import { findBarriers } from '../../../../test/support/barriers.ts'
import { bridge } from '../../../../test/support/bridge.ts'
import { findTightPlaces, press, useWorkspace } from './useWorkspace.ts'

const workspace = useWorkspace()

test.for(['phone', 'desktop'] as const)(
  'a file is found, changed and saved on a %s, and nobody is kept out',
  async (device) => {
    // Stands for the disk: `fs:read` takes the content from here and `fs:write` puts it back, so
    // the last expectation sees what was saved.
    const texts = new Map([['src/cart.ts', 'export const cart = []\n']])
    bridge.answer({
      'git:changes': [{ path: 'src/cart.ts', kind: 'modified', added: 1, removed: 1 }],
      'fs:follow': undefined,
      'fs:tree': ({ path }) =>
        path
          ? [{ name: 'cart.ts', path: 'src/cart.ts', isFolder: false }]
          : [{ name: 'src', path: 'src', isFolder: true }],
      'fs:read': ({ path }) => ({
        content: texts.get(path)!,
        truncated: false,
        binary: false,
        encoding: { name: 'utf-8', bom: false },
        digest: '1',
      }),
      'fs:write': ({ path, content }) => {
        texts.set(path, content)
        return { digest: '2' }
      },
    })
    const page = await workspace.open(device)
    const isPhone = device === 'phone'
    // The name is matched from its start only, so a label may go on after it. It becomes a pattern
    // as it stands, special characters included.
    const use = async (name: string) => {
      const button = page.getByRole('button', { name: new RegExp(`^${name}`) })
      await (isPhone ? button.tap() : button.press('Enter'))
    }
    // The panel is looked for as a dialog on the phone and as an `aside` on the desktop. Tight
    // places are a matter of fingers, so only the phone is checked for them.
    const findHurdles = async () => [
      ...(isPhone ? await findTightPlaces(page) : []),
      ...(await findBarriers(page, isPhone ? '[role=dialog]' : 'aside')),
    ]
    await use('Show the panel')
    const tab = page.getByRole('tab', { name: 'Code' })
    await (isPhone ? tab.tap() : tab.press('Enter'))
    const side = page.getByRole('radio', { name: 'Files' })
    await (isPhone ? side.tap() : side.press('Space'))
    await page.getByRole('button', { name: 'cart.ts' }).waitFor()
    // A soft expectation notes the failure and lets the test go on, so one run reports hurdles in
    // the list and in the editor.
    expect.soft(await findHurdles()).toEqual([])
    await use('cart.ts')
    const editor = page.getByRole('textbox', { name: 'src/cart.ts' })
    await (isPhone ? editor.tap() : editor.focus())
    await page.keyboard.type('// Mine')
    expect.soft(await findHurdles()).toEqual([])
    await use('Save file')
    await expect.poll(() => texts.get('src/cart.ts')).toContain('// Mine')
  },
)

test.for(['phone', 'desktop'] as const)('ten changed files are read, commented and committed: %s', async (device) => {
  const page = await workspace.open(device)
  const listen = (event: EventEnvelope) => page.evaluate((told) => playEvent(told), event)
  const said: object[] = []
  const committed: string[] = []
  // Status and diff are worked out from this list at every call, so emptying it is enough to make
  // the working tree clean.
  let names = Array.from({ length: 10 }, (_, index) => `src/file${index}.sql`)
  bridge.answer({
    'team:activeOrganization': {
      ok: true,
      activeOrganizationId: 'o1',
      organizations: [],
      permissions: ['project:launch', 'project:approve'],
    },
    'fs:follow': undefined,
    'git:status': () => ({
      branch: 'main',
      ahead: 0,
      behind: 0,
      added: 0,
      removed: 0,
      changedFiles: names.length,
      newFiles: names.length,
      clean: names.length === 0,
    }),
    'git:changedLines': () => {
      // Gives "+SELECT 1;" to "+SELECT 30;", which has to agree with the 30 lines that the hunk
      // header and `added` announce.
      const lines = Array.from({ length: 30 }, (_, index) => `+SELECT ${index + 1};\n`).join('')
      return {
        files: names.map((path) => ({ path, kind: 'added', added: 30, removed: 0 })),
        diff: names.map((path) => `diff --git a/${path} b/${path}\n@@ -0,0 +1,30 @@\n${lines}`).join(''),
      }
    },
    'comment:list': [],
    'session:artifactComment': async ({ commentId: artifactId, file, line, body: summary, code }) => {
      const comment = { artifactId, file, line, summary, code, status: 'open' }
      said.push({ file, line, summary, code })
      await listen({ kind: 'comments-changed', sessionId: 'Alpha', payload: { comments: [comment] } })
      return { artifactId, findings: [comment] }
    },
    'git:commit': async ({ message }) => {
      committed.push(message)
      // Emptied before the event goes out, so that a page which asks again because of it finds no
      // changes left.
      names = []
      await listen({ kind: 'git-changed', sessionId: 'Alpha', payload: {} })
      return { hash: 'a' }
    },
  })
  // `listen` needs the page, so the page was opened before these answers existed. Loading it again
  // makes it start with them.
  await page.reload()
  const lastLine = page.locator('[data-row="+30:src/file9.sql"]')
  const commit = page.getByRole('button', { name: 'Commit', exact: true })

  if (device === 'phone') {
    await page.getByRole('button', { name: '10 changed files' }).tap()
    await page.getByText('file0.sql').waitFor()
    // The list is virtual and draws only the rows near the visible part, so the last line has to
    // be scrolled to before it can be found. The browser cuts the huge offset down to the end.
    await page
      .locator('[data-testid=virtuoso-scroller]')
      .last()
      .evaluate((list) => list.scrollTo(0, 1e9))
    // Until it is known what the person may do, a press on a line does nothing.
    await lastLine.getByRole('button', { disabled: false }).waitFor()
    await lastLine.getByText('30;').tap()
    await page.getByRole('textbox', { name: 'Comment' }).fill('One is enough.')
    await page.getByRole('button', { name: 'Comment', exact: true }).tap()
    await lastLine.getByText('Goes to the agent with your next message').waitFor()
    await commit.tap()
    await page.getByRole('textbox', { name: 'What has changed?' }).fill('Count to 30')
    // By now a second button of that name can be there, and the later one in the document is
    // meant.
    await commit.last().tap()
  } else {
    await page.getByRole('button', { name: '10 changed files' }).press('Enter')
    await page.locator('[data-row="+1:src/file0.sql"]').getByRole('button', { disabled: false }).waitFor()
    // Gives the keyboard a known starting point: Tab leads from here into the changes, and End to
    // their last line.
    await commit.focus()
    await press(page, 'Tab', 'End')
    // The head of a file, from which the keyboard comes, counts its 30 lines as well.
    await lastLine.locator('button:focus').waitFor()
    await press(page, 'Enter')
    await page.getByRole('textbox', { name: 'Comment' }).waitFor()
    await page.keyboard.type('One is enough.')
    await press(page, 'Control+Enter')
    await lastLine.getByText('Goes to the agent with your next message').waitFor()
    await press(page, 'Control+K')
    await page.getByRole('combobox').fill('commit')
    await press(page, 'Enter')
    await page.getByRole('textbox', { name: 'What has changed?' }).waitFor()
    await page.keyboard.type('Count to 30')
    await press(page, 'Control+Enter')
  }
  // The comment still waits, although its line is no longer among the changes.
  await page.getByText('src/file9.sql:30').waitFor()
  // Comparing the whole list also proves that the comment was sent once, and that its code comes
  // without the "+" of the diff.
  expect(said).toEqual([{ file: 'src/file9.sql', line: 30, summary: 'One is enough.', code: 'SELECT 30;' }])
  expect(committed).toEqual(['Count to 30'])
})
