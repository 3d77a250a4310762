/*
 * Checks what the application can still show of a project when the account service is gone. Both
 * tests run such a service in a folder of its own, sign in, make projects, stop the service, kill
 * the application and start it again on the same data. The first one also counts the requests that
 * it takes to open a project with 50 plans. The second damages the stored copies between the two
 * runs and compares what the answers say about them. The configuration must be written before the
 * first start, as it holds the address of the service.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { openAccountService, serveAccounts } from '@loomdesk/account-service'
import { expect, onTestFinished, test } from 'vitest'
import { Computer } from '../support/application.ts'
import { useFolder } from '../support/folder.ts'
import { startModelServer } from '../support/modelServer/index.ts'
import { OFFLINE } from '../support/offline.ts'
import { ask } from './ask.ts'
import { connectModels } from './connectModels.ts'

test('a large project opens with a few requests, and stays in sight without the account service, also after a restart', async () => {
  const service = await startAccountService()
  const computer = new Computer()
  // The address comes after the spread, so it wins over one that OFFLINE may hold.
  writeFileSync(join(computer.dataDir, 'config.json'), JSON.stringify({ ...OFFLINE, 'auth.baseUrl': service.url }))
  const first = await computer.start()
  await ask(first, 'auth:signIn', service.account)
  const organization = await ask(first, 'team:activeOrganization')
  if (!organization.ok) throw new Error(organization.error)

  const models = await startModelServer()
  onTestFinished(() => models.close())
  await connectModels(first, models.url)

  const repoPath = computer.folder
  const created = await ask(first, 'project:create', {
    organizationId: organization.activeOrganizationId,
    title: 'Relaunch',
    idea: 'A shop that people like to visit.',
    repoPath,
  })
  if (!created.ok) throw new Error(created.error)
  const projectId = created.project.id
  const session = { projectPath: repoPath, environmentId: 'local' } as const
  // This session belongs to no project, so a click on it leads away from “Relaunch” before the
  // counting starts.
  await ask(first, 'session:create', { ...session, title: 'Something else' })
  await ask(first, 'session:create', { ...session, title: 'Colours of the shop', projectId })
  for (let number = 1; number <= 50; number += 1) {
    // The ids are new and no session was created with them, so these plans are known from the
    // project alone.
    await ask(first, 'session:projectCreate', { projectId, sessionId: crypto.randomUUID(), title: `Plan ${number}` })
  }

  const sidebar = first.page!.getByRole('navigation', { name: 'Sessions' })
  await sidebar.getByText('Something else').click()
  // Emptied in place, because the service goes on adding to this same array. A new one would stay
  // empty.
  service.requests.length = 0
  await first.page!.getByRole('button', { name: 'Show what is in “Relaunch”' }).click()
  await sidebar.getByText('Relaunch').click()
  await sidebar.getByText('Plan 9', { exact: true }).waitFor()
  await first.page!.getByText('A shop that people like to visit.').waitFor()
  // Gives requests that follow after the page is drawn the time to be counted.
  await sleep(500)
  // Those of the click before may come late. One for each plan would be 50.
  expect(service.requests.length).toBeLessThan(20)

  // The service goes first, so the second start has nothing to ask and must draw on what the
  // computer has kept.
  await service.stop()
  await first.kill()
  const second = await computer.start()
  const same = second.page!.getByRole('navigation', { name: 'Sessions' })
  for (const text of ['Relaunch', 'Colours of the shop', 'Plan 9']) {
    await same.getByText(text, { exact: true }).waitFor()
  }
})

test('without the account service, a damaged copy of a project is named and kept, and never taken for an empty one', async () => {
  const service = await startAccountService()
  const computer = new Computer()
  computer.useStandInBrowser()
  writeFileSync(join(computer.dataDir, 'config.json'), JSON.stringify({ ...OFFLINE, 'auth.baseUrl': service.url }))
  const first = await computer.start()
  await ask(first, 'auth:signIn', service.account)
  const organization = await ask(first, 'team:activeOrganization')
  if (!organization.ok) throw new Error(organization.error)
  const createProject = async (title: string) => {
    const project = { organizationId: organization.activeOrganizationId, title, idea: '', repoPath: computer.folder }
    const created = await ask(first, 'project:create', project)
    if (!created.ok) throw new Error(created.error)
    const { id: projectId } = created.project
    // These two reads leave the copies in the data folder that are damaged later, one of the
    // project and one of its plans.
    await ask(first, 'project:get', { projectId })
    await ask(first, 'session:projectPlans', { projectId })
    return projectId
  }
  // One copy will break off in the middle, one will be readable but carry a version of 99, and one
  // is left alone to show that reading works without the service.
  const projects = {
    cut: await createProject('Cut'),
    newer: await createProject('Newer'),
    whole: await createProject('Whole'),
  }
  await service.stop()
  await first.kill()
  // Written only after the kill, so that no running application can put its own copy over it.
  const damage = { [`projects/${projects.cut}`]: '{"project":{"id', [`projects/${projects.newer}`]: '{"version":99}' }
  // Two projects with two files each make four entries: project and plans of “cut”, then the same
  // of “newer”. The answers are collected in this order too, so they can be compared place by
  // place.
  const damaged = Object.entries(damage).flatMap(([path, text]) => [
    { path: join(computer.dataDir, `${path}.json`), text },
    { path: join(computer.dataDir, path, 'plans.json'), text },
  ])
  for (const { path, text } of damaged) writeFileSync(path, text)

  const second = await computer.start()
  // Gives for each of the two calls the `ok` of its answer, or the error as text if the call is
  // rejected.
  const read = async (projectId: string) => [
    await ask(second, 'project:get', { projectId }).then(({ ok }) => ok, String),
    await ask(second, 'session:projectPlans', { projectId }).then(({ ok }) => ok, String),
  ]
  expect(await read(projects.whole)).toEqual([true, true])
  const answers = [...(await read(projects.cut)), ...(await read(projects.newer))]
  // Each error must name the very file that is damaged. An answer with `ok` would be a boolean
  // here and fail.
  expect(answers).toEqual(damaged.map(({ path }) => expect.stringContaining(path)))
  for (const { path, text } of damaged) {
    // The file may still be where it was or have been set aside under the second name. Its text
    // must be unchanged in either case, and if neither exists, the read throws.
    const kept = [path, `${path}.corrupt-0`].find((copy) => existsSync(copy))!
    expect(readFileSync(kept, 'utf8')).toBe(text)
  }
})

/** One with the account of a person who has confirmed their address. */
async function startAccountService() {
  const folder = useFolder()
  const outbox = join(folder, 'outbox')
  // Nothing is ever sent to this address. Requests to it are handed straight to the service.
  const publicUrl = 'https://accounts.example'
  const log = { info() {}, error: console.error }
  const service = openAccountService({ file: join(folder, 'account.db'), publicUrl, outbox, log })
  const account = { email: 'ana@example.org', password: 'correct horse' }
  const person = { ...account, name: 'Ana', lastName: 'Ruiz', country: 'ES' }
  await service.handle(new Request(`${publicUrl}/sign-up/email`, { method: 'POST', body: JSON.stringify(person) }))
  // The mail to the new person is the only file in the outbox. The link in it, up to the next
  // blank, confirms the address, which must happen before anyone signs in.
  const mail = readFileSync(join(outbox, readdirSync(outbox)[0]!), 'utf8')
  await service.handle(new Request(/https:\S+/.exec(mail)![0]))

  /** What the application has asked for. */
  const requests: string[] = []
  // Notes the path of each request and passes it on. The sign-up above went to the service
  // directly and is not counted.
  const counting = {
    handle(request: Request) {
      requests.push(new URL(request.url).pathname)
      return service.handle(request)
    },
  }
  // With port 0 the system picks a free one, which is then read from the server.
  const server = await serveAccounts(counting, { port: 0 })
  // The server closes before the service that it hands its requests to.
  const stop = async () => {
    await server.close()
    service.close()
  }
  // The tests stop the service themselves, so this may be the second time, and an error from that
  // is of no interest.
  onTestFinished(() => stop().catch(() => {}))
  return { url: `http://127.0.0.1:${server.port}`, account, requests, stop }
}
