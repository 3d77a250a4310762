/*
 * Builds the table of answers that the pretend model server plays, keyed by what a message asks
 * for. An entry lists successive answers, typically a tool call and then the closing words, and a
 * function computes its answer from the request. RoughWork checks some of these words literally.
 */
import { join } from 'node:path'
import type { Answer, ModelRequest, Scripts } from '../../support/modelServer/index.ts'
import { toolScripts } from './callTool.ts'
import { writeIntoDiary } from './diary.ts'
import { run } from './runCommand.ts'
import { FURTHER_ANSWERS, planScripts } from './selfDrivenPlan.ts'
import { workOnTask } from './teamPlan.ts'

/**
 * RoughWork compares the trimmed last message with exactly this, so it needs no space at either
 * end.
 */
export const HALF_AN_ANSWER = 'I think about'

/** What agents do that work in the folder, by the last line of the message. */
export function scriptsIn(project: string): Scripts {
  // Later keys win, so an imported script replaces a namesake above it.
  return {
    talk: ['I have a lot to say. '.repeat(40)],
    run: [['I run a command.', run('echo one && sleep 0.1 && echo two')], 'It has run.'],
    edit: [['I write.', { call: 'editor', input: { path: 'notes.md', new_text: 'A note.\n' } }], 'I wrote a note.'],
    write: [
      (request) => ({ call: 'editor', input: { path: `${nameIn(request)}md`, new_text: 'A note.\n' } }),
      (request) => {
        const hasWritten = request.turns.at(-1)!.results.some(({ text }) => text.includes('Created'))
        // RoughWork looks for precisely this sentence before it reports a missing file.
        return hasWritten ? `I wrote ${nameIn(request)}md` : 'I may not write.'
      },
    ],
    plan: [
      [{ call: 'plan_update', input: { operations: [{ id: 'a', title: 'A', status: 'pending', type: 'task' }] } }],
      'I have a plan.',
    ],
    hook: [['My hooks have to see this.', run('echo hooked')], 'They did.'],
    delegate: [[{ call: 'spawn_agent', input: { task: 'watch' } }], 'They have ended.'],
    watch: [['I watch a file.', run(`tail -f ${join(project, 'watched.txt')}`)], 'Something has happened.'],
    ...planScripts,
    ...toolScripts,
    hang: [[HALF_AN_ANSWER, { wait: Infinity }]],
    cut: [['The connection breaks in the', { end: 'broken' }]],
    refuse: [{ fail: 500 }],
    'still there': ['I am still here.', ...FURTHER_ANSWERS],
    '*': Array<Answer>(20).fill((request) => workOnTask(request) ?? writeIntoDiary(request) ?? 'I have heard.'),
  }
}

/** That of the message which is answered. */
function nameIn({ turns }: ModelRequest): string {
  // The match keeps its full stop: “Message 7.” followed by a line “write” gives the file “Message
  // 7.md”.
  return turns.flatMap(({ text }) => text.match(/Message \d+\.(?=\nwrite)/g) ?? []).at(-1)!
}
