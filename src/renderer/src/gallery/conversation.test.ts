/*
 * Drives the conversation page in a real browser and checks what a reader would notice: whether
 * text keeps its place, whether the end is followed, where the focus goes and what a reply may set
 * off. One browser serves the whole run, and its pages are closed after each test. A test opens a
 * page with stored messages, then plays events or replaces the stored snapshot through
 * `conversationPage`. That global exists only inside the page, so such code runs in
 * `page.evaluate` and gets its data as arguments. What takes time to draw is polled.
 */
import { isDeepStrictEqual } from 'node:util'
import type { ProviderMessage } from '@loomdesk/engine-shared/browser'
import type { Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { ConversationBrowser } from '../../../../test/support/conversation.ts'

let browser: ConversationBrowser

beforeAll(async () => {
  browser = await ConversationBrowser.start()
})

afterEach(() => browser.closePages())

afterAll(() => browser.close())

/**
 * Users speak at even places and the assistant at odd ones, so `m59`, the last, is a reply. The
 * number makes each text unique, and the full stop behind it keeps “Message 1.” apart from
 * “Message 10.”.
 */
const talk = Array.from({ length: 60 }, (_, index): ProviderMessage => {
  const words = `Message ${index}. ${'It says something about line breaks. '.repeat(5)}`
  return { id: `m${index}`, role: index % 2 === 0 ? 'user' : 'assistant', content: words }
})
const prompt: ProviderMessage = { id: 'u1', role: 'user', content: 'Look.' }

/** Notes in each picture of the next moment where some text stands, or null when it is not there. */
const watch = (page: Page, text: string) =>
  page.evaluate(async (wanted) => {
    // A set keeps each place once: text at rest gives `[412]`, a jump gives `[412, 436]`, and a
    // single picture without the text adds null. Comparing with one number therefore rules out
    // both movement and flicker.
    const places = new Set<number | null>()
    for (let picture = 0; picture < 40; picture++) {
      // The promise hands its `resolve` to `requestAnimationFrame`, so each round waits for one
      // picture. Forty of them take about two thirds of a second at 60 pictures per second.
      await new Promise(requestAnimationFrame)
      const row = [...document.querySelectorAll('article')].findLast((article) => article.textContent.includes(wanted))
      places.add(row ? Math.round(row.getBoundingClientRect().top) : null)
    }
    return [...places]
  }, text)

test('when a turn ends, its reply is in every picture at its place, and what was opened stays open', async () => {
  const page = await browser.open([...talk, prompt], true)
  // Plays a turn that is still running: a command starts and ends under the same `toolCallId`,
  // then the text of the reply is complete. Nothing says yet that the turn is over.
  await page.evaluate(() => {
    const call = { contentType: 'tool', toolName: 'bash', toolCallId: 't1' }
    for (const event of [
      { type: 'content_start', ...call, input: { command: 'ls' } },
      { type: 'content_end', ...call, output: 'a file' },
      { type: 'content_end', contentType: 'text', text: 'There is **one file**.' },
    ]) {
      const payload = { type: 'agent_event', payload: { sessionId: 's1', event } }
      conversationPage.bridge.play({ kind: 'session-event', sessionId: 's1', payload } as never)
    }
  })
  // Opened before the turn ends, so that the check of `aria-expanded` at the end tells whether
  // this survived the change to the stored messages.
  await page.getByRole('button', { name: '1 step' }).click()
  // Waits for forty pictures in a row with the reply at one place. Otherwise movement from the
  // events above would be counted as movement at the end of the turn.
  await expect.poll(() => watch(page, 'one file')).toEqual([expect.any(Number)])

  // Not awaited here on purpose: the watch has to run in the page while the next call ends the
  // turn. Awaited at once, it would see only the pictures before that.
  const places = watch(page, 'one file')
  await page.evaluate(
    (earlier) => {
      const { bridge } = conversationPage
      // The same turn as the events told it, now in its stored form: the call and its result share
      // the id `t1`, and the text is the same. Only then can the rows be expected to stay as they
      // are.
      const messages = [
        ...earlier,
        {
          id: 'a1',
          role: 'assistant',
          content: [{ type: 'tool_use', id: 't1', name: 'bash', input: { command: 'ls' } }],
        },
        { id: 'r1', role: 'user', content: [{ type: 'tool_result', tool_use_id: 't1', content: 'a file' }] },
        { id: 'a2', role: 'assistant', content: 'There is **one file**.' },
      ]
      const turns = [
        {
          startedAt: 0,
          endedAt: 1,
          provider: 'a',
          model: 'm',
          durationMs: 1000,
          tokensIn: 1,
          tokensOut: 1,
          messageCount: messages.length,
        },
      ]
      // The new snapshot has to be in place before `idle` is played, or a page that asks for it on
      // that event would get the old one, without the reply. As no second argument is given, the
      // running turn is gone from it too.
      conversationPage.store({ messages: messages as ProviderMessage[], turns })
      const payload = { type: 'status', payload: { sessionId: 's1', status: 'idle' } }
      bridge.play({ kind: 'session-event', sessionId: 's1', payload } as never)
    },
    [...talk, prompt],
  )
  expect(await places).toEqual([expect.any(Number)])
  expect(await page.getByRole('button', { name: '1 step' }).getAttribute('aria-expanded')).toBe('true')
  // The step from the events and the step from the stored messages must not stand beside each
  // other.
  expect(await page.getByText('1 step').count()).toBe(1)
})

test('text under the eye stays while a reply grows, and the end is followed again from there', async () => {
  const page = await browser.open([...talk, prompt], true)
  await page.evaluate(() => conversationPage.stream(60))
  // Between two pictures the text may already be longer. What does not follow the end never gets back to it.
  const line = 30
  // Pixels that lie below the visible part: with a content of 5000, scrolled by 4400 in a list 600
  // high, the distance is 0.
  const distance = () =>
    page
      .getByRole('log')
      .evaluate(({ scrollHeight, scrollTop, clientHeight }) => scrollHeight - scrollTop - clientHeight)
  await page.waitForTimeout(300)
  await expect.poll(distance).toBeLessThan(line)

  // The wheel turns whatever lies under the mouse, so the mouse has to be over the list first.
  await page.getByRole('log').hover()
  await page.mouse.wheel(0, -900)
  await page.getByRole('button', { name: 'Jump to the end' }).waitFor()
  await page.waitForTimeout(200)
  // Takes the first row that begins more than 100 pixels below the top of the window, and
  // remembers it by its first twelve characters, which have room for “Message 42. ”.
  const [visible] = await page
    .locator('article')
    .evaluateAll((rows) =>
      rows.filter((row) => row.getBoundingClientRect().top > 100).map((row) => row.textContent.slice(0, 12)),
    )
  // The stream is still running, so the reply grows below during all of these pictures.
  expect(await watch(page, visible!)).toEqual([expect.any(Number)])

  await page.getByRole('button', { name: 'Jump to the end' }).click()
  await expect.poll(distance).toBeLessThan(line)
  // In half a second about thirty more pieces arrive. The second look shows that the end is
  // followed again, where the first shows only that it was reached.
  await page.waitForTimeout(500)
  await expect.poll(distance).toBeLessThan(line)
})

test('whoever reads the end still does when the window changes', async () => {
  const page = await browser.open(talk)
  const log = page.getByRole('log')
  const distance = () =>
    log.evaluate(({ scrollHeight, scrollTop, clientHeight }) => Math.round(scrollHeight - scrollTop - clientHeight))
  // Begins at half the height, so that the list has room to grow below.
  await log.evaluate((element) => (element.style.height = '50%'))
  await page.waitForTimeout(300)
  expect(await distance()).toBe(0)
  await log.evaluate((element) => {
    // On its way to its size, the list is too large for a moment, which moves it back.
    element.style.height = '100%'
    // Asking for the box forces a layout at the full height; without it the two heights would
    // count as one change. With a content of 5000 and a window of 800, the list stands at 4600
    // when half as high, is moved back to 4200 at full height, and at 600 would be 200 short of
    // its end.
    element.getBoundingClientRect()
    element.style.height = '75%'
    // Sent at once, so the page hears of a scroll while the list is short of its end. It must not
    // take this for a reader who has scrolled away.
    element.dispatchEvent(new Event('scroll'))
  })
  await page.waitForTimeout(300)
  expect(await distance()).toBe(0)
  expect(await page.getByRole('button', { name: 'Jump to the end' }).count()).toBe(0)
})

test('whoever opens a command that still prints sees its last lines', async () => {
  const page = await browser.open([...talk, prompt], true)
  const play = (payload: object) =>
    page.evaluate((event) => {
      conversationPage.bridge.play({ kind: 'session-event', sessionId: 's1', payload: event } as never)
    }, payload)
  const call = { contentType: 'tool', toolName: 'run_commands', toolCallId: 't1', input: { commands: ['npm test'] } }
  // No `content_end` follows in this test, so the command counts as running throughout.
  await play({ type: 'agent_event', payload: { sessionId: 's1', event: { type: 'content_start', ...call } } })
  await page.getByRole('button', { name: '1 step' }).click()
  await page.getByRole('button', { name: 'npm test' }).click()
  await page.getByText('Still running').waitFor()
  // Sixty lines, from “ok 0” to “ok 59”. Once the last one is found, the whole chunk has been
  // drawn.
  const chunk = Array.from({ length: 60 }, (_, line) => `ok ${line}\n`).join('')
  await play({ type: 'chunk', payload: { sessionId: 's1', stream: 'stdout', toolCallId: 't1', chunk, ts: 0 } })
  const output = page.getByRole('group', { name: 'npm test' })
  await output.getByText('ok 59').waitFor()
  await expect
    .poll(() =>
      output.evaluate((element) => {
        // The difference is at least 0 when the output ends within the list. At -40, its last 40
        // pixels would lie below the visible part.
        const log = element.closest('[role=log]')!
        return log.getBoundingClientRect().bottom - element.getBoundingClientRect().bottom
      }),
    )
    .toBeGreaterThanOrEqual(0)
})

test('the strip above names the last question only while it lies above', async () => {
  const answer: ProviderMessage = { id: 'a1', role: 'assistant', content: 'A long way down.\n\n'.repeat(200) }
  const page = await browser.open([...talk, prompt, answer], false)
  const strip = page.getByRole('button', { name: 'Look.' })
  await strip.waitFor()
  const log = page.getByRole('log')
  // The first pictures hold the last rows only, above which the others arrive.
  await expect
    .poll(async () => {
      // Scrolls again at each look, because rows that arrive above can move the top away after a
      // single scroll.
      await log.evaluate((element) => element.scrollTo({ top: 0 }))
      return page.getByText('Message 0.').isVisible()
    })
    .toBe(true)
  // From the top of the list the question lies below, so the strip has to leave the page
  // altogether.
  await strip.waitFor({ state: 'detached' })
  await log.evaluate((element) => element.scrollTo({ top: element.scrollHeight }))
  // The click waits until the strip is back, which the scroll to the end brings about. It leads to
  // the question, and with that in view the strip must go again.
  await strip.click()
  await expect.poll(() => strip.count()).toBe(0)
})

test('who comes back to a session finds the place where they were reading', async () => {
  const page = await browser.open(talk)
  await page.getByRole('log').hover()
  const end = page.getByRole('button', { name: 'Jump to the end' })
  // A turn of the wheel while the list takes in its rows may be lost.
  while (!(await end.isVisible())) await page.mouse.wheel(0, -1200)
  // Pairs such as `['Message 41. ', 212]`, for the rows that begin within the upper 600 pixels of
  // the window. Text and place together show both which rows are there and where.
  const findPlaces = () =>
    page
      .locator('article')
      .evaluateAll((rows) =>
        rows
          .map((row) => [row.textContent.slice(0, 12), Math.round(row.getBoundingClientRect().top)] as const)
          .filter(([, top]) => top > 0 && top < 600),
      )
  let left = await findPlaces()
  await expect
    .poll(
      async () => {
        // Two looks, 300 ms apart, have to agree before the places count as settled. At least
        // three rows are required, so that two empty looks do not pass as rest.
        const before = left
        left = await findPlaces()
        return left.length > 2 && isDeepStrictEqual(left, before)
      },
      { interval: 300 },
    )
    .toBe(true)
  await page.evaluate(
    async ([earlier, last]) => {
      await conversationPage.open([last], false)
      // The name `s1` brings back the session from the start of the test. Opened without a name,
      // the one in between got a number of its own.
      await conversationPage.open(earlier, false, 's1')
    },
    [talk, prompt] as const,
  )
  await expect.poll(findPlaces).toEqual(left)
})

test('a session whose agent waits for an answer opens at its end', async () => {
  const page = await browser.open([prompt])
  const places = await page.evaluate(
    async (messages) => {
      const explanation = { category: 'command', reason: 'not_always_allowed', scope: 'run_commands' } as const
      const distances = []
      // A row that is drawn late need not show in every opening, so ten sessions are opened, each
      // under a new name and with a request of its own.
      for (let session = 0; session < 10; session++) {
        const request = { approvalId: `p${session}`, toolName: 'run_commands', command: 'ls', input: {}, explanation }
        await conversationPage.open(messages, true, `waiting-${session}`, [request])
        let distance = NaN
        // Looks until the end has stayed in view ten times in a row, since the last row may be drawn late.
        for (let looks = 0, atEnd = 0; looks < 400 && atEnd < 10; looks++) {
          await new Promise((resolve) => setTimeout(resolve, 50))
          const { scrollHeight, scrollTop, clientHeight } = document.querySelector('[role=log]')!
          distance = Math.round(scrollHeight - scrollTop - clientHeight)
          atEnd = distance === 0 ? atEnd + 1 : 0
        }
        distances.push(distance)
      }
      return distances
    },
    talk.slice(0, 4).concat({ id: 'long', role: 'assistant', content: 'It goes on for long.\n\n'.repeat(60) }),
  )
  // As many zeros as there are sessions, so a failure shows which of them missed the end and by
  // how many pixels.
  expect(places).toEqual(places.map(() => 0))
})

test('a card that arrives while somebody types takes neither the focus nor the Enter', async () => {
  const page = await browser.open([prompt], true)
  const message = page.getByLabel('Message')
  await message.pressSequentially('ab')
  await page.evaluate(() => {
    const explanation = { category: 'command', reason: 'not_always_allowed', scope: 'run_commands' } as const
    const payload = { approvalId: 'p1', toolName: 'run_commands', command: 'rm -rf build', input: {}, explanation }
    // Leaves a mark on the page when an approval is answered, whatever the answer. The last check
    // looks for it.
    conversationPage.bridge.answer({ 'approval:resolve': () => document.body.setAttribute('data-answered', '') })
    conversationPage.bridge.play({ kind: 'approval-requested', sessionId: 's1', payload })
  })
  await page.getByText('rm -rf build').waitFor()
  // The line break is pressed as Enter. In the field it writes a new line, while on a focused
  // button of the card it would answer the request. Typing begins only after the card is there.
  await page.keyboard.type('cd\n')
  expect(await message.inputValue()).toBe('abcd\n')
  expect(await page.locator('[data-answered]').count()).toBe(0)
})

test('a hostile reply runs nothing, loads nothing and leads nowhere', async () => {
  // Whatever took effect would leave a trace that is checked below: the title “taken”, a request
  // to another origin, another address or a second page.
  const attack = [
    '<script>document.title = "taken"</script><img src="https://tracker.example/a.png" onerror="document.title = \'taken\'">',
    '![b](https://tracker.example/b.png) [run](javascript:document.title="taken") [leave](https://phishing.example)',
  ].join('\n\n')
  const page = await browser.open([{ id: 'a', role: 'assistant', content: attack }])
  const address = page.url()
  await page.getByText('run').last().click()
  await page.getByRole('link', { name: 'leave' }).click()
  // A middle click usually opens a link in a new tab, which the address of this page would not
  // show. That is why the pages of the context are counted too.
  await page.getByRole('link', { name: 'leave' }).click({ button: 'middle' })
  await page.waitForTimeout(100)
  const requests = await page.evaluate(() => performance.getEntriesByType('resource').map(({ name }) => name))
  expect(requests.filter((url) => !url.startsWith(new URL(address).origin))).toEqual([])
  expect([page.url(), await page.title(), page.context().pages().length]).toEqual([address, 'Conversation', 1])
})
