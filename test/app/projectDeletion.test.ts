/*
 * Checks that a deletion that was cut off by a kill is brought to its end at the next start. Two
 * projects are made alike, each with a session at rest and one at work; one is deleted, and the
 * other must keep its sessions and files. The journal that the deletion writes to disk sets the
 * pace: a certain word in it is the sign for the kill, and its disappearance after the restart is
 * the sign that the results can be read. Of the deleted project only a marker and one file for
 * each session may be left.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { type Application, Computer } from '../support/application.ts'
import { startModelServer } from '../support/modelServer/index.ts'
import { ask } from './ask.ts'
import { connectModels } from './connectModels.ts'

test('a project that is deleted while its agent works is gone at the next start, also when the application is killed meanwhile', async () => {
  const server = await startModelServer()
  onTestFinished(() => server.close())
  // Both scripts begin with this plan of one task, and beginProject waits for that one.
  const planned = {
    call: 'plan_update',
    input: { operations: [{ id: 'a', title: 'A', status: 'pending', type: 'task' }] },
  }
  // The command sleeps for ten minutes, far longer than the test needs, so the session that runs
  // it is at work when its project is deleted. The star stands for requests that fit neither of
  // the other keys.
  server.play({
    plan: [planned, 'Planned.'],
    work: [planned, { call: 'run_commands', input: { commands: ['sleep 600'] } }],
    '*': ['Title'],
  })
  const computer = new Computer()
  computer.useStandInBrowser()
  const application = await computer.start()
  await connectModels(application, server.url)
  const kept = await beginProject(application, computer, 'Kept')
  const deleted = await beginProject(application, computer, 'Deleted')
  // Listing throws when a folder goes while it is read, so it is tried again until one attempt
  // gets through. It must be done before the deletion, as the measure for what has to be left.
  const keptFiles = await vi.waitFor(() => listFiles(computer, kept))

  const journal = join(computer.dataDir, 'flowboard-project-locks', `${deleted.projectId}.deletion.json`)
  // Not awaited, because the application is killed before it can be counted on to answer. Without
  // the catch, the broken call would be an unhandled rejection and fail the run.
  ask(application, 'project:delete', { projectId: deleted.projectId }).catch(() => {})
  // Looks every millisecond, since the deletion may pass through this state quickly. The file is
  // looked for first, as reading one that is not there yet would throw.
  await vi.waitUntil(() => existsSync(journal) && readFileSync(journal, 'utf8').includes('remote_deleted'), {
    timeout: 60_000,
    interval: 1,
  })
  await application.kill()

  const restarted = await computer.start()
  // All that follows relies on this: as long as the journal is there, the deletion is not
  // finished.
  await expect.poll(() => existsSync(journal), { timeout: 60_000 }).toBe(false)
  const sessions = await ask(restarted, 'session:list')
  // Both sides are sorted, since only the set of sessions matters here and not their order.
  expect(sessions.map(({ id }) => id).toSorted()).toEqual(kept.sessionIds.toSorted())
  expect(await ask(restarted, 'project:get', { projectId: deleted.projectId })).toEqual({
    ok: false,
    error: 'not_found',
  })
  expect(await ask(restarted, 'project:get', { projectId: kept.projectId })).toMatchObject({ ok: true })
  // The project that is kept may have gained files since, but must not have lost one.
  await expect.poll(() => listFiles(computer, kept)).toEqual(expect.arrayContaining(keptFiles))
  // Nothing can bring them back.
  await expect
    .poll(() => listFiles(computer, deleted))
    .toEqual(
      [
        join('flowboard-project-locks', `${deleted.projectId}.deleted.json`),
        ...deleted.sessionIds.map((id) => join('session-surfaces', `session-${id}.json`)),
      ].toSorted(),
    )
})

/**
 * The ids do double duty: they go into calls to the application, and listFiles looks for them in
 * the names of files. The session at rest comes first, the one at work second.
 */
interface BegunProject {
  projectId: string
  sessionIds: string[]
}

/** A project with a plan, one session at rest and one at work. */
async function beginProject(application: Application, computer: Computer, title: string): Promise<BegunProject> {
  const projectPath = join(computer.folder, title)
  // Fails if the folder exists, so each project on one computer needs a title of its own.
  mkdirSync(projectPath)
  const team = await ask(application, 'team:activeOrganization')
  // Stops here with the reason given, instead of later with an id that is undefined.
  if (!team.ok) throw new Error(team.error)
  const organizationId = team.activeOrganizationId
  const created = await ask(application, 'project:create', {
    organizationId,
    title,
    idea: title,
    repoPath: projectPath,
  })
  if (!created.ok) throw new Error(created.error)
  const projectId = created.project.id
  const begin = async (text: string) => {
    const session = { projectPath, projectId, environmentId: 'local', mode: 'yolo' } as const
    const { id: sessionId } = await ask(application, 'session:create', session)
    await ask(application, 'session:send', { sessionId, text })
    // As soon as the plan has its one task, the session has begun and has something to lose. For
    // “work”, the long command comes right after it.
    await expect
      .poll(async () => (await ask(application, 'session:planGet', { sessionId })).items.length, { timeout: 60_000 })
      .toBe(1)
    return sessionId
  }
  const planId = await begin('plan')
  expect(await ask(application, 'session:projectCreate', { projectId, sessionId: planId, title })).toMatchObject({
    ok: true,
  })
  expect(await ask(application, 'session:projectPlans', { projectId })).toMatchObject({ ok: true })
  // The first session must have come to rest before the second one starts, so that one of each
  // kind is there.
  await expect
    .poll(async () => (await ask(application, 'session:get', { sessionId: planId }))?.state, { timeout: 60_000 })
    .toBe('idle')
  // Returns while this second session is still busy with its command.
  return { projectId, sessionIds: [planId, await begin('work')] }
}

/** All that bears the name of the project or of one of its sessions. Fails when a folder goes meanwhile. */
function listFiles({ dataDir }: Computer, { projectId, sessionIds }: BegunProject): string[] {
  // The paths are relative to the data folder and contain the folders on the way, so everything
  // within a folder named after an id counts too. Locks and temporary files come and go and are
  // left out: “a.lock”, “a.tmp-12” and what lies in “a.lock/”, but not “a.locked”.
  return readdirSync(dataDir, { recursive: true, encoding: 'utf8' })
    .filter((path) => [projectId, ...sessionIds].some((id) => path.includes(id)) && !/\.(lock|tmp)\b/.test(path))
    .toSorted()
}
