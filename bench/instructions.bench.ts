/*
 * Times the way from a message to the request that reaches the model, for a session without skills
 * and for one with 200. The local model server tells of each request through an event, and the
 * clock stops there, so the answer is not part of the time. Both sessions have folders of their
 * own and take turns.
 */
import { once } from 'node:events'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { startModelServer } from '../test/support/modelServer/index.ts'
import { makeFolderOnDisk, type Measurement, median } from './measure.ts'
import { openApplication } from './services.ts'

const SKILLS = 200
const ROUNDS = 40

export const title = 'Instructions'

/** What each message waits for where somebody has very many skills. */
export async function bench(): Promise<Measurement[]> {
  const folder = makeFolderOnDisk()
  const arrivals = new EventTarget()
  const model = await startModelServer()
  const answer = () => {
    arrivals.dispatchEvent(new Event('request'))
    return 'Hello.'
  }
  model.play(Array.from({ length: ROUNDS + 1 }, () => answer))
  try {
    const without = await openSession(join(folder, 'without'), model.url, 0)
    const withSkills = await openSession(join(folder, 'with'), model.url, SKILLS)
    const times: Record<'without' | 'withSkills', number[]> = { without: [], withSkills: [] }
    for (let round = 0; round <= ROUNDS; round++) {
      for (const [name, session] of Object.entries({ without, withSkills })) {
        // Has to listen before the message is sent, since an event that nobody awaits is lost.
        const arrived = once(arrivals, 'request')
        const start = performance.now()
        const ended = session.ask()
        await arrived
        // The first one starts the engine.
        if (round > 0) times[name as keyof typeof times].push(performance.now() - start)
        // Waits for the answer too, so that the next session doesn't start while this one is still
        // at work.
        await ended
      }
    }
    await Promise.all([without.close(), withSkills.close()])
    return [
      {
        name: `from a message to its request, with ${SKILLS} skills`,
        value: median(times.withSkills),
        unit: 'ms',
        baseline: { name: 'without skills', value: median(times.without) },
        goal: { underTimes: 1.1 },
      },
    ]
  } finally {
    await model.close()
    rmSync(folder, { recursive: true, force: true })
  }
}

async function openSession(folder: string, modelServer: string, skillCount: number) {
  // The skills are written before the application opens, so they are there from its start. A count
  // of 0 writes none. Each has a body of 3400 characters beside its description.
  for (let index = 0; index < skillCount; index++) {
    const skill = join(folder, 'home', '.tarvo', 'skills', `skill-${index}`)
    mkdirSync(join(skill, 'references'), { recursive: true })
    const description = `Does thing number ${index} as it is done here, and says when to use it`
    writeFileSync(join(skill, 'SKILL.md'), `---\ndescription: ${description}\n---\n${'Do it like this. '.repeat(200)}`)
  }
  const { createSession, ask, close } = await openApplication(folder, modelServer)
  const sessionId = await createSession()
  return { ask: () => ask(sessionId), close }
}
