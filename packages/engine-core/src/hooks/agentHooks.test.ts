import type { AgentRuntimeSnapshot } from '@loomdesk/engine-agents'
import { expect, test } from 'vitest'
import { createHookConfigFileHooks, DeferredHookMessages } from './agentHooks.ts'
import type { HookLifecycle, HookRunRequest } from './hookLifecycle.ts'

const say = (role: string, text: string) => ({ id: text, role, content: [{ type: 'text', text }] })

test('hooks hear once of each message, and of none that was answered before a restart', async () => {
  const told: string[] = []
  const lifecycle = {
    run: async ({ describe }: HookRunRequest) => void told.push(JSON.stringify(await describe())),
  } as unknown as HookLifecycle
  const hooks = createHookConfigFileHooks({
    lifecycle,
    messages: new DeferredHookMessages(),
    sessionId: 'chat',
    getPlace: () => undefined,
    stripNotes: (text) => text,
    now: () => 0,
  })
  const ask = async (...messages: object[]) => {
    const snapshot = { agentId: 'a', messages } as unknown as AgentRuntimeSnapshot
    await hooks.beforeModel?.({ snapshot } as never)
  }
  const answered = [say('user', 'Earlier'), say('assistant', 'Done.')]
  await ask(...answered)
  await ask(...answered, say('user', 'Now'))
  await ask(...answered, say('user', 'Now'))
  expect(told).toEqual([expect.stringContaining('"prompt":"Now"')])
})
