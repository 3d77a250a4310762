/*
 * It drives the window as a person would, against local servers that stand for the model, the
 * registry and Ollama. openWorld starts these, points the configuration at them and creates a
 * project folder; the test then adds a server, fetches a model, chats with it and lets an agent
 * fetch a second one. Loading and downloading are held back at chosen moments, so that states
 * which would pass quickly can be seen.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { Computer } from '../support/application.ts'
import { startModelServer } from '../support/modelServer/index.ts'
import { CERTIFICATE_PATH, startModelRegistry, startOllamaServer } from '../support/ollama/index.ts'
import { createShop } from '../support/shop.ts'
import { allow } from './allow.ts'
import { ask } from './ask.ts'

async function openWorld() {
  // These two come first, because the Ollama server needs the origin of the model server for its
  // chats.
  const [server, registry] = await Promise.all([startModelServer(), startModelRegistry()])
  const ollama = await startOllamaServer({ chatsAt: server.origin })
  // Node reads this variable when a process starts, so it has to be set before the application is
  // launched.
  vi.stubEnv('NODE_EXTRA_CA_CERTS', CERTIFICATE_PATH)
  onTestFinished(async () => {
    vi.unstubAllEnvs()
    await Promise.all([server.close(), registry.close(), ollama.stop()])
  })
  const computer = new Computer()
  const config = join(computer.dataDir, 'config.json')
  const settings = { 'ollama.registryHost': registry.host, 'ollama.hubUrl': registry.hubUrl }
  // The existing configuration is kept, and the two addresses are laid over it before the first
  // start.
  writeFileSync(config, JSON.stringify({ ...JSON.parse(readFileSync(config, 'utf8')), ...settings }))
  const shop = join(computer.folder, 'corner-shop')
  createShop(shop)
  return { server, ollama, computer, shop }
}

test('a person gets a model for their own server, works with it, and an agent gets them another one', async () => {
  const { server, ollama, computer, shop } = await openWorld()
  const application = await computer.start()
  const page = application.page!
  const press = (name: string | RegExp) => page.getByRole('button', { name }).click()
  const openModels = async () => {
    await press('Local account')
    await page.getByRole('menuitem', { name: 'Local models' }).click()
  }
  await openModels()
  await press('Add an Ollama server')
  await page.getByRole('textbox', { name: 'Address' }).fill(ollama.url)
  await page.keyboard.press('Enter')
  await press(/^Manage local models/)
  // The settings, which stay until the models have been fetched, have such a field, too.
  await page.getByPlaceholder('Name of a model').fill('qwen3:4b')
  // Enter is pressed only after the model was found and its size shown.
  await page.getByText(/^Found at .* 2\.5 GB$/).waitFor()
  await page.keyboard.press('Enter')
  await page.getByRole('tab', { name: 'Installed 1' }).waitFor()

  // The agent loads both tools through tool_search before it calls them.
  server.play({
    'why is the till slow?': ['It counts every coin twice.'],
    'get me a small coding model': [
      { call: 'tool_search', input: { name: 'ollama_search', load: true } },
      { call: 'tool_search', input: { name: 'ollama_pull', load: true } },
      { call: 'ollama_search', input: { query: 'small coder' } },
      { call: 'ollama_pull', input: { model: 'hf.co/pretend/small-coder-GGUF' } },
      'It is on its way.',
    ],
  })
  await ask(application, 'folder:add', { path: shop })
  // Loading is held until letLoad is called, which leaves time to see the notice and to press Stop
  // in the middle of it.
  const letLoad = ollama.hold('loading')
  await press('New session')
  const message = page.getByRole('textbox', { name: 'Message' })
  await message.fill('Why is the till slow?')
  await message.press('Enter')
  await page.getByText('Loading qwen3:4b on Ollama').waitFor()
  // Without exact, the name would also match longer button names that contain the word.
  await page.getByRole('button', { name: 'Stop', exact: true }).click()
  // After the stop the question is back in the field, so a mere Enter sends it again below.
  await expect.poll(() => message.inputValue()).toBe('Why is the till slow?')
  // The server gives the model too little to read at first.
  letLoad()
  await message.press('Enter')
  await page.getByText(/lets qwen3:4b read only 4,096 tokens/).waitFor()
  // The server returns with a window of 32,768 tokens instead of the 4,096 complained about, and
  // the same question gets its answer.
  await ollama.restart({ contextWindow: 32_768 })
  await press('Try again')
  await page.getByText('It counts every coin twice.').waitFor()

  // The download stops at a point where the page shows 40%, and goes on only after that was seen.
  const letDownload = ollama.hold('downloading')
  await message.fill('Get me a small coding model')
  await message.press('Enter')
  // The order matters: the agent asks to download only after its search was allowed and answered.
  for (const question of ['Search for models?', 'Download a model?']) await allow(page, question)
  await page.getByText('It is on its way.').waitFor()
  await openModels()
  await page.getByRole('region', { name: '1 download on its way' }).getByText('40%').waitFor()
  letDownload()
  await page.getByRole('tab', { name: 'Installed 2' }).waitFor()
  // No chat may have reached the model shortened, neither before nor after the restart.
  expect(ollama.chats.some(({ wasCut }) => wasCut)).toBe(false)
})
