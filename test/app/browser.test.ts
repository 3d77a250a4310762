/*
 * Lets a person and a scripted agent use the same embedded browser, and checks what each
 * conversation keeps. The shop site shows its state in its titles, so most steps act and then poll
 * the list of tabs. The person signs in first, since the agent's order depends on that. Later the
 * application is restarted twice, to see that downloads and the sign-in last and that a deletion
 * which was cut off is finished.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { type Application, Computer } from '../support/application.ts'
import { startModelServer } from '../support/modelServer/index.ts'
import { act } from './act.ts'
import { ask } from './ask.ts'
import { connectModels } from './connectModels.ts'
import { startShopSite } from './shopSite.ts'

test('a person signs in, their agent orders in the same tab, and only their conversation stays signed in', async () => {
  const url = await startShopSite()
  const server = await startModelServer()
  onTestFinished(() => server.close())
  // The message that opens or continues a conversation picks the script: 'Rest' is answered at
  // once, while 'Order' plays the tool calls one by one. The references are looked up when a call
  // is due, so an element must be in the latest outline by then.
  server.play({
    rest: ['I rest.'],
    order: [
      { call: 'tool_search', input: { name: 'browser', load: true } },
      { call: 'browser_read_page' },
      act('browser_click', { ref: 'Order' }),
      act('browser_click', { ref: 'Accept' }),
      act('browser_click', { ref: 'Gift' }),
      act('browser_type', { ref: 'Pay' }, { text: '4711' }),
      act('browser_click', { ref: 'Large' }),
      act('browser_click', { ref: 'Gift wrap' }),
      act('browser_type', { ref: 'Street' }, { text: 'new' }),
      act('browser_type', { ref: 'Card' }, { text: '4711' }),
      act('browser_click', { ref: 'Pay' }),
      act('browser_click', { ref: 'Order' }),
      { call: 'browser_read_console' },
      act('browser_click', { ref: 'Thanks' }),
      'I have ordered.',
    ],
  })
  const computer = new Computer()
  // Replaced after each restart. The helpers below read the variable when they are called, so they
  // reach the application that is running; the page taken from it further down belongs to the
  // first one alone.
  let application = await computer.start()
  await connectModels(application, server.url)
  const open = async (text: string) => {
    const place = { projectPath: computer.folder, environmentId: 'local', mode: 'yolo' } as const
    const { id } = await ask(application, 'session:create', place)
    await ask(application, 'session:send', { sessionId: id, text })
    return id
  }
  const listTitles = async (sessionId: string) => {
    const { tabs } = await ask(application, 'browser:tabList', { sessionId })
    return tabs.map(({ title, isVisible }) => (isVisible ? `[${title}]` : title)).join(' ')
  }
  const browse = async (sessionId: string, title: string) => {
    await ask(application, 'browser:navigate', { sessionId, url })
    await expect.poll(() => listTitles(sessionId)).toBe(title)
  }

  const sessionId = await open('Rest')
  await showBrowser(application)
  const { page } = application
  await page!.getByRole('textbox', { name: 'Address' }).fill(url.replace('http://', ''))
  await page!.keyboard.press('Enter')
  await expect.poll(() => listTitles(sessionId)).toBe('[Nobody]')
  // The web page is drawn on a canvas, so there are no elements to find in it and the click goes
  // to the middle. The first one leads to a second tab in front, the next one back to a single
  // tab.
  await page!.locator('canvas').click()
  await expect.poll(() => listTitles(sessionId)).toBe('Nobody [I am Anna]')
  await page!.locator('canvas').click()
  await expect.poll(() => listTitles(sessionId)).toBe('[Anna]')
  const question = page!.getByRole('alertdialog', { name: 'Sign in' })
  await question.getByRole('textbox', { name: 'Name' }).fill('anna')
  await question.getByRole('textbox', { name: 'Password' }).fill('secret')
  await page!.keyboard.press('Enter')
  await question.waitFor({ state: 'detached' })
  // The site answers a paste with the types it was given, which shows that both the plain text and
  // the HTML have arrived.
  await paste(application, '<b>Gift</b>')
  await expect.poll(() => listTitles(sessionId)).toBe('[text/plain text/html]')
  await paste(
    application,
    '',
    'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==',
  )
  await expect.poll(() => listTitles(sessionId)).toBe('[Files]')
  // What the page copies can be pasted anywhere, also there.
  await page!.locator('canvas').dblclick()
  await expect
    .poll(async () => {
      // Pasted again at each poll, because the copy may not have reached the clipboard at the
      // first try.
      await page!.keyboard.press('Control+V')
      return listTitles(sessionId)
    })
    .toBe('[text/plain text/html]')

  await ask(application, 'session:send', { sessionId, text: 'Order' })
  // The agent goes on at once, and the page once the person has answered.
  await page!.getByText('I have ordered.').waitFor()
  // What differs between sessions comes last.
  expect(JSON.stringify(server.requests.at(-1)!.body)).toMatch(/# Embedded browser.*Environment:/)
  // The last request carries the whole conversation, so the results of all earlier calls can be
  // read from it in order.
  const answers = server.requests.at(-1)!.turns.flatMap(({ results }) => results.map(({ text }) => text))
  expect(answers.filter((text) => text.includes('lies above it'))).toHaveLength(1)
  // What has no effect is no success.
  expect(answers.join('\n')).toMatch(/element is disabled.*no field for text/s)
  // The last result but one is that of the console, where the site has logged the order: one
  // pattern covers what every step before it achieved.
  expect(answers.at(-2)).toMatch(/member gold.*size Large.*wrapped.*street new.*paid with 4711.*ordered/s)
  // The final click opens a dialog that is the person's to answer. The agent is told so and can
  // finish, and the dialog is still there to be closed below.
  expect(answers.at(-1)).toContain('waits for the person')
  await page!.getByRole('alertdialog').getByRole('button', { name: 'OK' }).click()
  await page!.getByRole('alertdialog').waitFor({ state: 'detached' })

  const listDownloads = async () => (await ask(application, 'browser:downloads', { sessionId })).downloads
  await ask(application, 'browser:navigate', { sessionId, url: `${url}receipt` })
  await expect.poll(listDownloads).toMatchObject([{ name: 'receipt.txt', state: 'here' }])
  // This time the application may end in an orderly way, and the test waits for that before it
  // starts the next on the same data.
  application.process.kill('SIGTERM')
  await application.ended()
  application = await computer.start()
  const [receipt] = await listDownloads()
  const { path } = await ask(application, 'browser:keepDownload', { sessionId, downloadId: receipt!.downloadId })
  expect(readFileSync(path, 'utf8')).toBe('Paid')
  // A new conversation beside the old one: after the restart, the first is still signed in and the
  // second must not share that.
  const other = await open('Rest')
  await browse(sessionId, '[Anna]')
  await browse(other, '[Nobody]')

  // The deletion has begun once the record is gone. The next start finishes it.
  ask(application, 'session:delete', { sessionId }).catch(() => {})
  // Marks the moment for the kill: the record is gone, but the rest of the deletion may be
  // unfinished.
  await expect.poll(() => readFileSync(join(computer.dataDir, 'sessions.json'), 'utf8')).not.toContain(sessionId)
  await application.kill()
  application = await computer.start()
  // Just the folder of the other conversation may remain. Its name is encoded, as the colon after
  // persist becomes %3A.
  await expect
    .poll(() => readdirSync(join(computer.appDataDir, 'browser-partitions')))
    .toEqual([encodeURIComponent(`persist:browser-${other}`)])
})

/** As if the person had copied it in another program. */
async function paste({ page }: Application, html: string, pngBase64?: string): Promise<void> {
  await page!.getByRole('textbox', { name: 'Web page' }).evaluate(
    (field, [html, png]) => {
      // Built inside the page, because a clipboard event cannot be handed over from the test. The
      // arguments arrive as one array, since evaluate passes on a single value.
      const clipboardData = new DataTransfer()
      if (html) {
        clipboardData.setData('text/plain', 'Gift')
        clipboardData.setData('text/html', html)
      }
      // atob gives one character for each byte, so the character codes are the bytes of the
      // picture.
      const picture = Uint8Array.from(atob(png ?? ''), (character) => character.charCodeAt(0))
      if (png) clipboardData.items.add(new File([picture], 'gift.png', { type: 'image/png' }))
      field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, cancelable: true }))
    },
    [html, pngBase64],
  )
}

/**
 * Needs a conversation that was opened with 'Rest', and no second entry of that name, or the click
 * would be ambiguous. It waits for the answer before it presses the shortcut, so the browser opens
 * beside the right conversation.
 */
async function showBrowser({ page }: Application): Promise<void> {
  await page!.getByRole('navigation').getByText('Rest', { exact: true }).click()
  await page!.getByText('I rest.').waitFor()
  await page!.keyboard.press('Control+Shift+B')
}
