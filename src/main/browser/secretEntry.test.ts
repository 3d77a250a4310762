import { expect, test } from 'vitest'
import { BrowserController } from './browserController.ts'
import { PasswordWatch } from './passwordWatch.ts'
import { loginWithSecret, typeSecret } from './secretEntry.ts'
import { StandInView } from '../../../test/support/standInView.ts'
import { TabProtection } from './tabProtection.ts'

const value = 'correct horse'
/**
 * Takes the place of the vault where it must not be asked: a call throws an error that does not
 * match the expected one.
 */
const resolveNothing = () => expect.unreachable()

async function openPage(watch = new PasswordWatch(async () => {})) {
  const view = new StandInView()
  view.url = 'https://shop.example/login'
  const needs = { isInView: () => false, onChange() {}, onFileChooser() {}, onCopied() {} }
  const controller = new BrowserController(view, needs, new TabProtection(watch))
  await controller.readPage()
  return { view, controller }
}

test('nobody reads a page while a secret is on its way into it, and afterwards no more than its text', async () => {
  const { controller } = await openPage()
  const { promise, resolve } = Promise.withResolvers<string>()
  // Left pending on the vault's answer, so that the entry is still under way while the reads are
  // tried.
  const typing = typeSecret(controller, { ref: 'ref_1' }, () => promise)
  await expect(controller.readPage()).rejects.toThrow('being entered')
  expect(() => controller.readConsole()).toThrow('being entered')
  resolve(value)
  expect(await typing).not.toContain(value)
  await controller.readPage()
  // The value is now among the tab's secrets, so the console stays closed, with another message
  // than during the entry.
  expect(() => controller.readConsole()).toThrow('sesión protegida')
  expect(() => controller.readNetwork()).toThrow('sesión protegida')
  await expect(controller.screenshot()).rejects.toThrow('sesión protegida')
})

test('another tab of the session has no picture while it shows the password', async () => {
  const watch = new PasswordWatch(async () => {})
  const [first, other] = [await openPage(watch), await openPage(watch)]
  await typeSecret(first.controller, { ref: 'ref_1' }, async () => value)
  // Nothing was entered in this tab, so a picture is allowed until its text holds the password
  // that the watch learned from the first one.
  await other.controller.screenshot()
  other.view.label = `Copy ${value}`
  await expect(other.controller.screenshot()).rejects.toThrow('shows a password')
})

test.each([
  ['wrong-type:text', '[ref_1] is not a password field (it is a "text" input)'],
  ['origin-changed', 'The page changed origin; reread it and try again'],
  ['not-editable', '[ref_1] is disabled or read-only'],
])('a field that answers "%s" gets no password, and the tab stays as it was', async (problem, message) => {
  const { view, controller } = await openPage()
  // The problem already meets the first check, which fill makes without the text and before it
  // protects the tab, so the console can still be read.
  view.callFunction = () => problem
  await expect(typeSecret(controller, { ref: 'ref_1' }, async () => value)).rejects.toThrow(message)
  expect(JSON.stringify(view.sent)).not.toContain(value)
  expect(controller.readConsole()).toEqual({ entries: [] })
})

test('what the browser says of a failure is told to nobody, as it may hold the password', async () => {
  const { view, controller } = await openPage()
  view.callFunction = () => {
    throw new Error(`Invalid parameters: ${value}`)
  }
  // The pattern admits no colon before the phrase, so a message that began with "Invalid
  // parameters: correct horse" would not match.
  await expect(typeSecret(controller, { ref: 'ref_1' }, async () => value)).rejects.toThrow(/^[^:]*could not be typed/)
  const resolvers = { resolve: async () => ({ value }), resolveUsername: async () => 'ada' }
  const login = loginWithSecret(controller, { secretId: '1', passwordRef: 'ref_1' }, resolvers)
  await expect(login).rejects.toThrow(/^The login failed[^:]*$/)
})

test('the vault is asked for nothing that cannot be entered', async () => {
  const { view, controller } = await openPage()
  await expect(typeSecret(controller, { ref: 'ref_9' }, resolveNothing)).rejects.toThrow('stale')
  await expect(typeSecret(controller, { ref: 'ref_1' }, resolveNothing, AbortSignal.abort())).rejects.toThrow('abort')
  const resolvers = { resolve: resolveNothing, resolveUsername: resolveNothing }
  // An aborted login answers with a status, where typeSecret throws.
  const login = await loginWithSecret(controller, { secretId: '1' }, resolvers, AbortSignal.abort())
  expect(login.status).toBe('needs-user-action')
  for (const url of ['http://shop.example/', 'https://ada:pw@shop.example/']) {
    view.url = url
    await expect(typeSecret(controller, { ref: 'ref_1' }, resolveNothing)).rejects.toThrow('requiere una página HTTPS')
  }
})
