/*
 * Starts the application on a new computer folder and asks it who is signed in. One test gets a
 * model from a local server, kills the application, overwrites its secrets file and expects the
 * second start to give the same account and models. The other test lays its files down before the
 * first start, and expects nobody to be signed in.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { Computer } from '../support/application.ts'
import { startModelServer } from '../support/modelServer/index.ts'
import { ask } from './ask.ts'

test('a new person gets to a model without signing up, and keeps it when a file is damaged', async () => {
  const server = await startModelServer()
  onTestFinished(() => server.close())
  const computer = new Computer()
  computer.useStandInBrowser()
  const first = await computer.start()
  const sameAccount = { signedIn: true, user: { id: 'local' } }
  expect(await ask(first, 'auth:status')).toMatchObject(sameAccount)
  const provider = {
    type: 'openai-compatible',
    name: 'Mine',
    baseUrl: server.url,
    apiKey: 'sk-pretend-0123456789',
  } as const
  await ask(first, 'provider:upsert', provider)
  // Polled, because the model may join the list only after the upsert has answered. The list read
  // next is the measure for the second start.
  await expect
    .poll(() => ask(first, 'provider:modelOptions'))
    .toContainEqual(expect.objectContaining({ alias: 'mine1' }))
  const models = await ask(first, 'provider:modelOptions')
  await first.kill()

  await server.close()
  // The model server is closed by now, so the equal list after the restart can't have been fetched
  // from it again.
  writeFileSync(join(computer.dataDir, 'secrets.json'), '{"version":99}')
  const second = await computer.start()
  expect(await ask(second, 'auth:status')).toMatchObject(sameAccount)
  expect(await ask(second, 'provider:modelOptions')).toEqual(models)
  expect(computer.readLog()).not.toContain(provider.apiKey)
})

test('with an account service and a key that stays out of reach, the application asks for the sign-in', async () => {
  const computer = new Computer()
  computer.useStandInBrowser()
  mkdirSync(computer.appDataDir, { mode: 0o700 })
  writeFileSync(join(computer.dataDir, 'config.json'), '{"auth.baseUrl":"http://127.0.0.1:1"}')
  writeFileSync(join(computer.dataDir, 'secrets.json'), '{"auth.session":"c2VhbGVk"}')
  writeFileSync(join(computer.appDataDir, 'encryption-key.json'), '{"version":99}')
  expect(await ask(await computer.start(), 'auth:status')).toMatchObject({ signedIn: false })
})
