/*
 * Wraps a small command tool in refuseStash and checks which commands still reach it.
 */
import { createTool } from '@loomdesk/engine-shared'
import { expect, test } from 'vitest'
import { z } from 'zod'
import { refuseStash } from './refuseStash.ts'

/**
 * The name matters: refuseStash hands back a tool of any other name unchanged.
 */
const runCommands = createTool({
  name: 'run_commands',
  description: 'Runs commands.',
  inputSchema: z.object({ commands: z.array(z.string()) }),
  execute: async () => 'ran',
})

test.each([
  ['git stash', 'refused'],
  ['npm test && git -C app --no-pager stash pop', 'refused'],
  ['git stash list', 'ran'],
  ['git commit -m "Remove the stash"', 'ran'],
])('In a copy, "%s" is %s', async (command, outcome) => {
  const context = { sessionId: 's', agentId: 's', iteration: 0 }
  const run = refuseStash(runCommands).execute({ commands: [command] }, context)
  // The wrapper throws inside an async function, so a refusal arrives as a rejection.
  expect(await run.catch(() => 'refused')).toBe(outcome)
})
