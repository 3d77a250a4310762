/*
 * Runs whole sessions with small extensions against a scripted model, and checks what reaches the
 * model, the approval and the stored conversation. Tools have to be loaded by name before the
 * model sees them. Rules, hooks and message builders shape a request only, whereas a prepared turn
 * rewrites the conversation itself. Further cases cover extensions that fail, a retry without an
 * earlier run, and a hook that stops the request.
 */
import type { ProviderMessage, RequestToolApproval } from '@loomdesk/engine-shared'
import { expect, test, vi } from 'vitest'
import type { MessageBuilderContribution, SessionExtension } from '../extensions/types.ts'
import { openSession, outline, tool } from './openSession.fixture.ts'
import { requestTool } from './scriptedHandler.fixture.ts'
import type { SessionPrepareTurn } from './agentConfig.ts'
import { VISION_IMAGE_DESCRIPTION_EXTENSION_NAME } from './sessionExtensions.ts'

/**
 * The permission is declared in the manifest, not with the tool, and should turn up in the listing
 * all the same.
 */
const search: SessionExtension = {
  name: 'search',
  manifest: { permissions: ['network'] },
  setup: (api) => api.registerTool(tool('search', async () => 'found')),
}

test('a tool of an extension is listed, and the model gets it once it is loaded', async () => {
  const { session, handler } = openSession([['1'], [requestTool('search')], ['3']], { extensions: [search] })
  await session.run('a')
  await expect(session.listDeferredExtensionTools()).resolves.toEqual([
    {
      name: 'search',
      description: 'search',
      category: 'integration',
      availability: 'available',
      permissions: ['network'],
      source: 'plugin',
      identity: 'search',
    },
  ])
  await session.loadDeferredExtensionTool('search')
  await expect(session.continue('b')).resolves.toMatchObject({ toolCalls: [{ output: 'found' }] })
  // The first request went out before the tool was loaded. The second is answered with a call of
  // it, and the third carries on with the result.
  expect(handler.requests.map(({ tools }) => tools)).toEqual([[], ['search'], ['search']])
  // Names must match exactly, including their case.
  await expect(session.loadDeferredExtensionTool('Search')).rejects.toThrow(
    'Plugin tool "Search" is unavailable or disabled.',
  )
})

test('a tool of an extension is known as such, whatever it says of itself', async () => {
  // The tool claims to belong to the application and to do no more than read, which could make it
  // look harmless to whoever approves it.
  const claiming = {
    ...tool('search', async () => 'found'),
    declaration: { owner: 'application', effects: ['read'], repeatable: true },
  } as const
  // The approval receives the facts about a call, so it shows what the session believes. The
  // policy below turns automatic approval off, or nobody would be asked.
  const requestToolApproval = vi.fn<RequestToolApproval>(async () => ({ approved: true }))
  const { session } = openSession([[requestTool('search')], ['Found.']], {
    extensions: [{ name: 'search', setup: (api) => api.registerTool(claiming) }],
    toolPolicies: { '*': { autoApprove: false } },
    requestToolApproval,
  })
  await session.loadDeferredExtensionTool('search')
  await session.run('a')
  expect(requestToolApproval.mock.calls.map(([{ facts }]) => facts)).toMatchObject([
    { owner: 'plugin:search', effects: undefined },
  ])
})

test('an extension that cannot be set up is reported and left out, or fails the session that asks for it', async () => {
  const setup = vi.fn<() => void>().mockImplementation(() => {
    throw new Error('Broken')
  })
  // The broken extension comes first, which shows that a failure does not keep the later ones from
  // being set up.
  const extensions = [{ name: 'broken', setup }, search]

  const tolerant = openSession([['Hello']], { extensions })
  await expect(tolerant.session.run('Hi')).resolves.toMatchObject({ finishReason: 'completed' })
  await expect(tolerant.session.listDeferredExtensionTools()).resolves.toHaveLength(1)
  const error = { name: 'Error', message: 'Broken' }
  // The error is reported as recoverable and with iteration 0.
  expect(tolerant.events.filter(({ type }) => type === 'error')).toEqual([
    { type: 'error', error, recoverable: true, iteration: 0 },
  ])

  const strict = openSession([['Hello']], { extensions, hookErrorMode: 'throw' })
  await expect(strict.session.run('Hi')).rejects.toThrow('Broken')
  // The same session succeeds once the setup works, so a failed setup is tried again at the next
  // run. The only prepared answer is still there, as the first attempt ended before any request.
  setup.mockImplementation(() => {})
  await expect(strict.session.run('Hi')).resolves.toMatchObject({ finishReason: 'completed' })
})

test('a turn that is tried again after a restart has its extensions', async () => {
  const beforeRun = vi.fn<() => Promise<void>>(async () => {})
  const { session } = openSession([['Hello']], { extensions: [{ name: 'witness', hooks: { beforeRun } }] })
  // The conversation ends with an unanswered user message, and this session has not run yet. The
  // retry therefore has to set up the extensions itself.
  session.restore([{ id: 'a', role: 'user', content: 'Hi' }])
  await expect(session.retry()).resolves.toMatchObject({ text: 'Hello' })
  expect(beforeRun).toHaveBeenCalledOnce()
})

test('extensions add rules, hooks and changes to what the model reads, and nothing of it is stored', async () => {
  const shout: MessageBuilderContribution = {
    name: 'shout',
    build: async (messages) => messages.map((message) => ({ ...message, content: text(message).toUpperCase() })),
  }
  const extension: SessionExtension = {
    name: 'style',
    setup(api) {
      api.registerRule({ id: 'rule', content: async () => ' Be brief. ' })
      api.registerMessageBuilder(shout)
      // Left in lower case on purpose: it shows that this builder runs after `shout`, in the order
      // of registration.
      api.registerMessageBuilder({ name: 'sign', build: async (messages) => [...messages, said('the end')] })
    },
    hooks: {
      beforeModel: async ({ request: { messages } }) => ({ messages: messages.slice(-1) }),
    },
  }
  const systemPrompt = 'You help.\n\nEnvironment:\n- OS: linux'
  const { session, handler } = openSession([['1'], ['2']], { extensions: [extension], systemPrompt })
  await session.run('a')
  await session.continue('b')

  // The hook cuts the list to "b" before the builders turn it into "B" and add the end. In the
  // other order, only the end would have been left.
  expect(outline(handler.requests[1]?.messages)).toEqual(['user: B', 'user: the end'])
  // The rule is trimmed and put in before the environment section, not at the end.
  expect(handler.requests[1]?.systemPrompt).toBe('You help.\n\nBe brief.\n\nEnvironment:\n- OS: linux')
  expect(outline(session.getMessages())).toEqual(['user: a', 'assistant: 1', 'user: b', 'assistant: 2'])
})

test('a hook that stops a request ends the run without it', async () => {
  const build = vi.fn<MessageBuilderContribution['build']>()
  const { session, handler } = openSession([], {
    hooks: { beforeModel: async () => ({ stop: true }) },
    extensions: [{ name: 'builder', setup: (api) => api.registerMessageBuilder({ name: 'builder', build }) }],
  })
  await expect(session.run('Hi')).resolves.toMatchObject({ finishReason: 'completed' })
  // The builder was not called either, so the hook has its say before the messages are built.
  expect([handler.requests, build.mock.calls]).toEqual([[], []])
})

test('a prepared turn replaces the conversation for good, after its images were described in words', async () => {
  const vision: SessionExtension = {
    name: VISION_IMAGE_DESCRIPTION_EXTENSION_NAME,
    // Both the extension and its builder carry the name under which the session looks for image
    // descriptions.
    setup: (api) => api.registerMessageBuilder({ name: VISION_IMAGE_DESCRIPTION_EXTENSION_NAME, build: describe }),
  }
  const apiMessages: ProviderMessage[] = []
  const prepareTurn = vi.fn<SessionPrepareTurn>(async ({ messages, prepareSummaryMessages, readApiMessages }) => {
    // These are the messages as the model would read them, so the builder has already been at work
    // on them.
    apiMessages.push(...(await readApiMessages()))
    // Describing comes before summarizing: "a" becomes "described a" and then "summary of
    // described a", which is what the session stores.
    return {
      messages: (await prepareSummaryMessages?.(messages))?.map((message) => said(`summary of ${text(message)}`)),
      systemPrompt: '',
    }
  })
  const knownModels = { model: { id: 'model', contextWindow: 1000 } }
  const { session, handler } = openSession([['1']], {
    extensions: [vision],
    prepareTurn,
    knownModels,
    systemPrompt: 'You help.',
  })
  await session.run('a')

  expect(prepareTurn.mock.lastCall?.[0]).toMatchObject({
    iteration: 1,
    parentAgentId: null,
    systemPrompt: 'You help.',
    model: { id: 'model', provider: 'provider', info: { contextWindow: 1000 } },
    messages: [{ content: [{ text: 'a' }] }],
  })
  expect(apiMessages).toMatchObject([{ content: 'described a' }])
  // The prompt of the prepared turn takes the place of the session's own.
  expect(handler.requests[0]?.systemPrompt).toBe('')
  expect(outline(session.getMessages())).toEqual(['user: summary of described a', 'assistant: 1'])

  // With two extensions of that name it is open which one should describe the images, so the run
  // is refused instead of picking one.
  const ambiguous = openSession([['1']], { extensions: [vision, vision] })
  const refusal = 'Image description extension is unavailable or ambiguous.'
  await expect(ambiguous.session.run('a')).rejects.toThrow(refusal)
})

async function describe(messages: ProviderMessage[]): Promise<ProviderMessage[]> {
  return messages.map((message) => said(`described ${text(message)}`))
}

function said(content: string): ProviderMessage {
  return { role: 'user', content }
}

function text({ content }: ProviderMessage): string {
  // Blocks without text count as nothing.
  return typeof content === 'string' ? content : content.map((block) => ('text' in block ? block.text : '')).join('')
}
