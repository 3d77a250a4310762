/*
 * Drives the real application against a scripted model server and saves a screenshot in docs. It
 * sets up two sample projects, registers the server as a provider and loads its models before any
 * session needs them. Four sessions are begun, and the one with the shop's task is led to an open
 * question, which the picture shows. Everything opened on the way is handed to one stack that
 * closes it at the end, even after an error.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { TestContext } from 'vitest'
import { ask } from '../test/app/ask.ts'
import { Computer } from '../test/support/application.ts'
import { startModelServer } from '../test/support/modelServer/index.ts'
import { createShop, SHOP_TASK, shopScripts } from '../test/support/shop.ts'
import { buildWhenStale } from './build.ts'
import { projectRoot } from './process.ts'

// Takes the picture of the README: an agent at work in a real project.
buildWhenStale()
// Closes in reverse order: what the computer registers ends before the model server that it talks
// to.
await using closing = new AsyncDisposableStack()
const server = closing.use(await startModelServer())
// Apart from capitals, the keys are the messages that are sent further down. Change both together.
server.play({
  ...shopScripts,
  'write the receipts in Spanish too': [['I translate them one by one', { wait: Infinity }]],
  'why is the first page so slow?': ['It loads every picture of the shop before it shows one.'],
  'sort the price list by name': ['Sorted.'],
})
const computer = new Computer({
  // Stands in for the hook of a test runner, as no test runs here. The callbacks get a context
  // that holds just an empty task.
  onTestFinished: (end) => closing.defer(async () => end({ task: {} } as TestContext)),
})
const shop = join(computer.folder, 'corner-shop')
const website = join(computer.folder, 'website')
for (const folder of [shop, website]) createShop(folder)

const application = await computer.start()
const page = application.page!
const devTools = await page.context().newCDPSession(page)
// Two device pixels for each CSS pixel: the picture measures 2360 by 1400.
await devTools.send('Emulation.setDeviceMetricsOverride', {
  width: 1180,
  height: 700,
  deviceScaleFactor: 2,
  mobile: false,
})
await devTools.send('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-color-scheme', value: 'dark' }] })
const { id } = await ask(application, 'provider:upsert', {
  type: 'openai-compatible',
  name: 'This machine',
  alias: 'local',
  baseUrl: server.url,
})
await ask(application, 'provider:refreshModels', { id })

await begin(shop, 'Sort the price list by name')
await begin(shop, 'Write the receipts in Spanish too')
await begin(website, 'Why is the first page so slow?')
await begin(shop, SHOP_TASK)
await page.getByRole('navigation').getByText('Large orders cost too much').click()
// The agent asks for these one after the other, so the order matters. Each click waits until its
// question has appeared.
for (const title of ['Read files?', 'Search the files?', 'Run a command?']) {
  await page.getByRole('region', { name: title }).getByRole('button', { name: 'Just this once' }).click()
}
// This question stays unanswered, so that it is still open in the picture.
await page.getByRole('region', { name: 'Change a file?' }).waitFor()
// Takes the pointer away from the last button, so that nothing there is drawn as hovered.
await page.mouse.move(0, 0)

const { data } = await devTools.send('Page.captureScreenshot', { format: 'png' })
const file = join(projectRoot, 'docs', 'workbench.png')
mkdirSync(join(projectRoot, 'docs'), { recursive: true })
writeFileSync(file, Buffer.from(data, 'base64'))
console.log(file)

/**
 * Opens a new session in the project and sends its first message.
 */
async function begin(projectPath: string, text: string): Promise<void> {
  const { id: sessionId } = await ask(application, 'session:create', { projectPath, environmentId: 'local' })
  await ask(application, 'session:send', { sessionId, text })
}
