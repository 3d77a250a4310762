/*
 * Drives one running application by two routes at once: its window through Playwright, and its
 * requests through ask. Both conflicts are made alike: text is typed in the window, the same
 * record is changed through ask, and the window then saves on top of that change. The second half
 * leaves drafts unsaved, ends the process with SIGTERM and starts the same computer again to look
 * for them. The steps build on one another, so the project, checklist and task made early are used
 * to the end.
 */
import { readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { Computer } from '../support/application.ts'
import { startModelServer } from '../support/modelServer/index.ts'
import { ask } from './ask.ts'
import { connectModels } from './connectModels.ts'

test('people and agents who write in one project at the same time lose nothing', async () => {
  const computer = new Computer()
  const application = await computer.start()
  const page = application.page!
  const server = await startModelServer()
  onTestFinished(() => server.close())
  await connectModels(application, server.url)
  const shop = { organizationId: 'local', title: 'Corner shop', idea: 'Sell bread.', repoPath: computer.folder }
  const created = await ask(application, 'project:create', shop)
  // A refusal comes back as a value with ok set to false. Throwing here shows its error, and also
  // narrows the type so that created.project can be read.
  if (!created.ok) throw new Error(created.error)
  const projectId = created.project.id
  const listed = await ask(application, 'checklist:create', { projectId, title: 'Opening day' })
  if (!listed.ok) throw new Error(listed.error)
  const checklistId = listed.checklist.id

  const sidebar = page.getByRole('navigation')
  await sidebar.getByText('Corner shop').click()
  const risks = page.getByRole('region', { name: 'Risks' })
  await risks.getByText('What could go wrong?').click()
  await page.keyboard.type('The oven is old.')
  // The update is based on the version that creating the project returned, and spreads the old
  // document so that only analysis is replaced. The typed risk has not been saved at this point.
  const { version, document } = created.project
  const analysis = { risks: [{ id: 'r', text: 'The roof leaks.' }] }
  await ask(application, 'project:update', { projectId, version, document: { ...document, analysis } })
  // The first Save does not finish: it brings up the risk that the other writer has stored, and
  // the textbox stays open. The second Save closes it, and the typed risk then stands in the list.
  await risks.getByRole('button', { name: 'Save' }).click()
  await risks.getByText('The roof leaks.').waitFor()
  await risks.getByRole('button', { name: 'Save' }).click()
  await risks.getByRole('textbox').waitFor({ state: 'detached' })
  await risks.getByText('The oven is old.').waitFor()

  await sidebar.getByRole('button', { name: 'Show what is in “Corner shop”' }).click()
  await sidebar.getByText('Opening day').click()
  await page.getByRole('button', { name: 'New task' }).click()
  await page.keyboard.type('Order flour')
  await page.keyboard.press('Enter')
  const task = page.getByRole('button', { name: 'Order flour', exact: true })
  await task.click()
  await page.getByLabel('Details').fill('Two bags')
  const checklist = await ask(application, 'checklist:get', { projectId, checklistId })
  if (!checklist.ok) throw new Error(checklist.error)
  // Reading the version right before the write gets this update accepted, which leaves the window
  // as the one with outdated content.
  const { id: itemId, version: expectedVersion } = checklist.checklist.items[0]!
  const change = { itemId, expectedVersion, detail: 'Ten bags', status: 'review' } as const
  await ask(application, 'checklist:updateItem', { projectId, checklistId, ...change })
  await task.click()
  await page.getByText('Somebody else has written: Ten bags').waitFor()
  // Leaving the checklist saves as well.
  await sidebar.getByText('Corner shop').click()
  // The result is merged field by field. The person wrote only the detail, the other writer the
  // detail and the status, so "Two bags" wins over "Ten bags" while "review" stays. It is polled
  // because the click gives no sign of when the saving is done.
  await expect
    .poll(() => ask(application, 'checklist:get', { projectId, checklistId }))
    .toMatchObject({ checklist: { items: [{ title: 'Order flour', detail: 'Two bags', status: 'review' }] } })

  // Nobody saves before they quit.
  const board = { projectId, environmentId: 'local', title: 'Way to the shop', request: 'Draw it.' }
  const drawn = await ask(application, 'project:flowboardCreate', board)
  if (!drawn.ok) throw new Error(drawn.error)
  await risks.getByText('The oven is old.').click()
  await risks.getByRole('textbox').last().fill('The oven is cold.')
  await sidebar.getByText('Opening day').click()
  await task.click()
  await page.getByLabel('Details').fill('Three bags')
  // Takes the window as a parameter because it is needed before and after the restart. It answers
  // the field without filling it, so the second call can look at what is already there.
  const beginProject = async (window: Page) => {
    await window.getByRole('navigation').getByText(basename(computer.folder)).click({ button: 'right' })
    await window.getByRole('menuitem', { name: 'New project…' }).click()
    return window.getByLabel('Idea')
  }
  await (await beginProject(page)).fill('Sell cakes.')
  // Three drafts are open now: a risk, the details of a task and the idea of a new project. The
  // next start has to wait for ended(), since both runs use the same data folder.
  application.process.kill('SIGTERM')
  await application.ended()
  const next = await computer.start()
  await expect
    .poll(() => ask(next, 'checklist:get', { projectId, checklistId }))
    .toMatchObject({ checklist: { items: [{ detail: 'Three bags' }] } })
  const idea = await beginProject(next.page!)
  expect(await idea.inputValue()).toBe('Sell cakes.')
  await idea.press('Escape')
  const nextSidebar = next.page!.getByRole('navigation')
  await nextSidebar.getByText('Corner shop').click()
  await next.page!.getByText('The oven is cold.').waitFor()
  await nextSidebar.getByText('Way to the shop').click()
  await next.page!.getByRole('button', { name: 'Flow chart' }).click()
  // The process is ended right after the click on the flow chart, so the file shows whether that
  // last change still got to the disk.
  next.process.kill('SIGTERM')
  await next.ended()
  const file = join(computer.dataDir, 'flowboards', projectId, `${drawn.flowboard.id}.json`)
  expect(readFileSync(file, 'utf8')).toContain('Is it right?')
})
