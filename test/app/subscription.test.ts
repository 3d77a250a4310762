/*
 * Takes the sign-in with a ChatGPT plan through its good and bad days against a local identity
 * service and a local model server. openWorld points the application at both and puts its own
 * xdg-open first in the PATH, so that the browser answers without a person. The tests then change
 * the identity service while the application runs: how long keys last, whether it can be reached,
 * who signs in and whether they agree. The first test ends by looking for tokens in the events of
 * the window and in the files on the disk.
 */
import { chmodSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { once } from 'node:events'
import { createServer } from 'node:http'
import { join } from 'node:path'
import type { EventEnvelope } from '@loomdesk/ipc'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { LoomDesk } from '../../src/preload/loomDesk.ts'
import { Computer } from '../support/application.ts'
import { startIdentityService } from '../support/identityService.ts'
import { startModelServer } from '../support/modelServer/index.ts'
import { ask } from './ask.ts'

/** The only ones to which the service sends the browser back. */
const PORTS = [1455, 1457]

/**
 * Has to run before the computer is started, because the application gets the changed environment
 * at its start. Whether a key is good is asked of the identity service each time, so a change
 * there counts at the model server too.
 */
async function openWorld() {
  const identity = await startIdentityService()
  const server = await startModelServer({ strict: true, acceptsKey: (key) => identity.acceptsKey(key) })
  vi.stubEnv('LOOMDESK_OPENAI_AUTH_URL', identity.url)
  vi.stubEnv('LOOMDESK_CHATGPT_URL', `${server.origin}/backend-api`)
  const computer = new Computer()
  const programs = join(computer.folder, 'programs')
  const opener = join(programs, 'xdg-open')
  mkdirSync(programs)
  // The script starts a new Node process with the source text of answerInBrowser and hands it the
  // address. That function can therefore use nothing from this module, only its parameter and what
  // Node offers globally.
  writeFileSync(
    opener,
    `#!/bin/sh\nexec "${process.execPath}" -e '(${String(answerInBrowser)})(process.argv[1])' "$1"\n`,
  )
  chmodSync(opener, 0o755)
  // Being first in the PATH, this xdg-open is found before that of the system.
  vi.stubEnv('PATH', `${programs}:${process.env.PATH}`)
  onTestFinished(async () => {
    vi.unstubAllEnvs()
    await Promise.all([identity.close(), server.close()])
  })
  return { identity, server, computer }
}

/** The person answers at once in their own browser, but somebody else sends a forged answer first. */
async function answerInBrowser(address: string): Promise<void> {
  const back = new URL(address).searchParams.get('redirect_uri')
  // Awaited, so that the forged answer really comes first. Its state is not the one the
  // application gave out, and the sign-in may neither accept it nor be ended by it.
  await fetch(`${back}?state=forged&code=forged`)
  // fetch follows redirects, so this one request can go on to the address that waits for the
  // answer.
  await fetch(address)
}

/**
 * Holds the ports on which the application would wait for the browser, so that a sign-in finds
 * none free.
 */
const takePorts = () =>
  Promise.all(
    PORTS.map(async (port) => {
      const other = createServer().listen(port, '127.0.0.1')
      // Another suite on this machine may have it.
      await Promise.race([once(other, 'listening'), once(other, 'error')])
      return other
    }),
  )

const send = async (page: Page, text: string) => {
  await page.getByRole('textbox', { name: 'Message' }).fill(text)
  await page.keyboard.press('Enter')
}

// The browser is answered through a shell script named xdg-open, which is how Linux opens an
// address.
test.skipIf(process.platform !== 'linux')(
  'a person works with their ChatGPT plan, and stays signed in until they are told otherwise',
  async () => {
    const { identity, server, computer } = await openWorld()
    mkdirSync(join(computer.folder, 'corner-shop'))
    // One answer for each of the four messages. A message that is held up by an outage or an ended
    // sign-in takes its answer once things work again.
    server.play(['Good morning.', 'I am back.', 'You are Bert.', 'And again.'])
    const application = await computer.start()
    const page = application.page!
    // Starts before the first sign-in, so that its events are among those searched for tokens at
    // the end. The list lives in the page and would be lost if it were loaded again.
    await page.evaluate(() => {
      const { loomDesk } = globalThis as unknown as { loomDesk: LoomDesk }
      const events: EventEnvelope[] = []
      loomDesk.onEvent((event) => void events.push(event))
      Object.assign(globalThis, { events })
    })

    // With their yes in the browser, that makes eight presses.
    await page.getByRole('button', { name: 'Add a model provider' }).click()
    await page.getByRole('button', { name: /^ChatGPT/ }).click()
    await page.getByText('Signed in as ada@example.com').waitFor()
    await page.getByRole('button', { name: 'Start a session' }).click()
    await page.getByRole('button', { name: 'Choose a folder' }).click()
    await page.getByRole('button', { name: 'corner-shop' }).click()
    await page.getByRole('button', { name: 'Choose “corner-shop”' }).click()
    await send(page, 'Hello')
    await page.getByText('Good morning.').waitFor()

    const [{ id } = { id: '' }] = await ask(application, 'provider:list')
    // Signs in by code, with the identity service playing the person on the other device. It can
    // be called while signed in, and then replaces the earlier sign-in.
    const signIn = async () => {
      const { loginId, userCode } = await ask(application, 'provider:deviceAuthStart', { id })
      identity.enterCode(userCode)
      const poll = () => ask(application, 'provider:deviceAuthPoll', { id, loginId })
      await vi.waitUntil(async () => (await poll()).connected, 60_000)
    }
    // The key has ended, and nobody reaches the service.
    identity.keyLifetimeMs = 0
    // The lifetime is set to 0 before this, so the key is already over when it is handed out and
    // the next message needs a new one.
    await signIn()
    identity.isDown = true
    await send(page, 'Are you there?')
    await page.getByText('Trying again: attempt').waitFor()
    // An unreachable service is no reason to sign anybody out.
    expect(await ask(application, 'provider:oauthStatus', { id })).toMatchObject({ connected: true })
    // The lifetime goes back to an hour before the service returns, so that the refresh then
    // brings a key that lasts.
    identity.keyLifetimeMs = 60 * 60_000
    identity.isDown = false
    await page.getByText('I am back.').waitFor()

    // Into another account, while the old one is being refreshed for the list of its models.
    const released = Promise.withResolvers<void>()
    // Holds back an answer of the identity service and tells when one has been asked for. Once
    // released is resolved, later answers pass without a stop.
    const isAsked = new Promise<void>((resolve) => {
      identity.beforeAnswer = () => {
        resolve()
        return released.promise
      }
    })
    identity.keyLifetimeMs = 0
    await signIn()
    await isAsked
    identity.keyLifetimeMs = 60 * 60_000
    identity.person = { accountId: 'account-2', email: 'bert@example.com' }
    await signIn()
    // Only now does the refresh of the first account get its answer, after Bert has signed in. If
    // it were stored, it would overwrite his sign-in, and the status below would name the wrong
    // person.
    released.resolve()
    await send(page, 'Who am I?')
    await page.getByText('You are Bert.').waitFor()
    const bert = { connected: true, email: 'bert@example.com' }
    expect(await ask(application, 'provider:oauthStatus', { id })).toEqual(bert)

    identity.endSignIns()
    await send(page, 'And now?')
    await page.getByText('Your sign-in with “ChatGPT” has ended.').waitFor()
    // The message is not sent a second time: after the sign-in, its answer arrives by itself.
    await page.getByRole('button', { name: 'Sign in' }).click()
    await page.getByText('And again.').waitFor()
    expect(await ask(application, 'provider:oauthStatus', { id })).toEqual(bert)

    // Takes as a token whatever has "refresh-" with eight hexadecimal digits and a hyphen, or a
    // part that ends in ".pretend".
    const isToken = /refresh-[\da-f]{8}-|\.pretend\b/
    const events = await page.evaluate(() => JSON.stringify((globalThis as unknown as { events: unknown }).events))
    // Shows that events were recorded up to the last answer. An empty list would pass the next
    // check without proving anything.
    expect(events).toContain('And again.')
    expect(events).not.toMatch(isToken)
    application.process.kill('SIGTERM')
    await application.ended()
    const files = readdirSync(computer.folder, { recursive: true, withFileTypes: true }).filter((file) => file.isFile())
    const leaks = files.filter(({ parentPath, name }) => isToken.test(readFileSync(join(parentPath, name), 'latin1')))
    // Comparing names makes a failure tell which files hold a token.
    expect(leaks.map(({ name }) => name)).toEqual([])
  },
)

test.skipIf(process.platform !== 'linux')('a sign-in that fails says so, and the next one works', async () => {
  const { identity, computer } = await openWorld()
  const others = await takePorts()
  // Covers a run that fails before the ports are given back below.
  onTestFinished(() => others.forEach((other) => other.close()))
  const { page } = await computer.start()
  const press = (name: string) => page!.getByRole('button', { name }).click()
  await press('Add a model provider')
  await press('ChatGPT')
  await page!.getByText('Other programs use the ports').waitFor()
  // The ports must be free before the next try, which needs one of them to hear that the person
  // declined.
  for (const other of others) other.close()

  identity.saysYes = false
  await press('Try again')
  await page!.getByText('The sign-in was declined in the browser.').waitFor()
  identity.saysYes = true
  await press('Use a code on another device')
  const code = page!.getByText(/^[\dA-F]{8}$/)
  // textContent waits until the code is on the page. Entering it plays the person at the other
  // device.
  identity.enterCode((await code.textContent()) ?? '')
  await page!.getByText('Signed in as ada@example.com').waitFor()
  await press('Sign out')
  // No further press is needed, because saysYes is true again and xdg-open answers for the person.
  await press('Sign in')
  await page!.getByText('Signed in as ada@example.com').waitFor()
  await page!.getByRole('button', { name: 'Providers' }).last().click()
  const account = page!.getByText(/Signed in as/)
  await expect.poll(() => account.textContent()).toBe('1 model · Signed in as ada@example.com')
})
