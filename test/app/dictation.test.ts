/*
 * Records from a fake microphone in a real browser and has a small server write it down, to check
 * that the words reach the session they were spoken in. The server fails until `isBroken` is
 * turned off, and the page is changed so that the test can see whether the microphone is still on.
 * The first recording ends by going to another session, the second by releasing the button.
 */
import { chmodSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { findBrowser } from '../../packages/desktop-shell/src/browser.ts'
import { Computer } from '../support/application.ts'
import { serve } from '../support/providerService.ts'
import { ask } from './ask.ts'

test('what is spoken to one session waits there, also after a failure, and the microphone is off', async () => {
  let isBroken = true
  const server = await serve({
    '/v1/models': { data: [{ id: 'chat' }, { id: 'whisper' }] },
    // Reads nothing but WAV, as many do that run on the person's own machine.
    '/v1/audio/transcriptions'(recording: string) {
      // The numbers are answered as HTTP statuses: 503 while broken, 415 for a recording without
      // the header of a WAV file.
      if (isBroken) return 503
      return recording.includes('WAVEfmt') ? { text: 'Add a test.' } : 415
    },
  })
  const computer = new Computer()
  const browser = join(computer.folder, 'chromium')
  // Passes on all arguments and adds one that replaces the microphone by a made-up one, so no real
  // device is needed.
  writeFileSync(browser, `#!/bin/sh\nexec "${findBrowser()}" "$@" --use-fake-device-for-media-stream\n`)
  chmodSync(browser, 0o755)
  // Has to come before the start, as the application gets it from its environment.
  vi.stubEnv('LOOMDESK_BROWSER', browser)
  const projectPath = join(computer.folder, 'shop')
  mkdirSync(projectPath)
  const application = await computer.start()
  const page = application.page!
  const provider = { type: 'openai-compatible', name: 'Mine', baseUrl: server.url } as const
  const { id: providerId } = await ask(application, 'provider:upsert', provider)
  await ask(application, 'provider:refreshModels', { id: providerId })
  for (const title of ['First', 'Second']) {
    await ask(application, 'session:create', { projectPath, environmentId: 'local', title })
  }
  const open = (title: string) => page.getByRole('navigation').getByText(title, { exact: true }).click()
  const field = page.getByRole('textbox', { name: 'Message' })
  // True while a track of the last stream is live, and undefined before the first recording.
  const isListening = () =>
    page.evaluate(() =>
      (globalThis as { heard?: MediaStream }).heard?.getTracks().some((track) => track.readyState === 'live'),
    )
  // Has to run before the first recording. `bind` is needed because the browser refuses the call
  // without its object. `Object.assign` returns the global object, so the page still gets its
  // stream.
  await page.evaluate(() => {
    const { mediaDevices } = navigator
    const listen = mediaDevices.getUserMedia.bind(mediaDevices)
    mediaDevices.getUserMedia = async (wish) => Object.assign(globalThis, { heard: await listen(wish) }).heard
  })

  await open('First')
  await page.getByRole('button', { name: 'Speak' }).click()
  // The first click only asks which model to use. The next one records.
  await page.getByRole('dialog').getByRole('button', { name: 'Mine whisper' }).click()
  await page.getByRole('button', { name: 'Speak' }).click()
  await page.getByText('0:01').waitFor()
  expect(await isListening()).toBe(true)
  await open('Second')
  await expect.poll(isListening).toBe(false)

  await open('First')
  await page.getByText('The provider did not write it down.').waitFor()
  isBroken = false
  await page.getByRole('button', { name: 'Try again' }).click()
  await expect.poll(() => field.inputValue()).toBe('Add a test.')
  await open('Second')
  // The text went to the first session, although the second was open when the recording ended.
  await expect.poll(() => field.inputValue()).toBe('')
  await open('First')
  await expect.poll(() => field.inputValue()).toBe('Add a test.')

  // Whoever holds the button speaks until they release it.
  await page.getByRole('button', { name: 'Speak' }).hover()
  await page.mouse.down()
  await page.getByText('0:01').waitFor()
  await page.mouse.up()
  // What is spoken is added behind the text already there, with a space between.
  await expect.poll(() => field.inputValue()).toBe('Add a test. Add a test.')
})
