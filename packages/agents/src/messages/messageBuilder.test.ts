/*
 * Checks how a conversation becomes a model request: calls are paired with results, outdated file
 * reads replaced, images limited and long texts shortened. The build helper uses a fresh
 * MessageBuilder and makes sure that the conversation was not changed. Two tests hold a builder of
 * their own, because they look at several requests in a row. Small functions at the end make the
 * blocks, so that a table row shows little more than input and expected content.
 */
import type { ContentBlock, ProviderMessage, ToolResultBlock } from '@loomdesk/engine-shared'
import { describe, expect, test } from 'vitest'
import { getMessageBuilderOptionsFromEnv, MessageBuilder, type MessageBuilderOptions } from './index.ts'

describe('tool calls and results', () => {
  // Each row holds the messages and the content expected of each message that is sent. The roles
  // are not compared.
  test.each<[string, ProviderMessage[], unknown[]]>([
    [
      'a stopped call gets a result directly behind it',
      [assistant(call('a'), call('b')), user(result('a')), user(text('next'))],
      [[call('a'), call('b')], [result('a'), missing('b')], [text('next')]],
    ],
    ['so does the last one', [assistant(call('a'))], [[call('a')], [missing('a')]]],
    [
      'a result without a call is left out',
      [user(result('a')), user(result('b'), text('next')), assistant(text('yes'))],
      [[text('next')], [text('yes')]],
    ],
    [
      'a result that stands too late moves up',
      [assistant(call('a')), user(text('next'), result('a'))],
      [[call('a')], [result('a')], [text('next')]],
    ],
    [
      'ids that a model uses again are not mixed up',
      [assistant(call('a')), { role: 'user', content: 'next' }, assistant(call('a')), user(result('a'))],
      [[call('a')], [missing('a')], 'next', [call('a')], [result('a')]],
    ],
  ])('%s', (_, messages, contents) => {
    expect(build(messages).map(({ content }) => content)).toEqual(contents)
  })
})

describe('a file that is read again', () => {
  // Matches the beginning only, so the rest of the notice may be worded freely.
  const outdated = expect.stringMatching(/^\[Outdated/)

  // Each row gives input and result of an earlier read, then those of a later one, and last the
  // content that the earlier result should have afterwards.
  test.each<[string, [unknown, ToolResultBlock['content']], [unknown, ToolResultBlock['content']], unknown]>([
    [
      'replaces its earlier content',
      [files('a', 'b'), [read('a'), read('b')]],
      [files('a'), [read('a')]],
      [read('a', outdated), read('b')],
    ],
    [
      'in full replaces a part',
      [{ files: [{ path: 'a', start_line: 5 }] }, [read('a')]],
      [files('a'), [read('a')]],
      [read('a', outdated)],
    ],
    [
      'in part leaves the whole',
      [files('a'), [read('a')]],
      [{ files: [{ path: 'a', end_line: 5 }] }, [read('a')]],
      [read('a')],
    ],
    [
      'in part leaves the whole, also when the lines stand apart',
      [files('a'), [read('a')]],
      [[{ path: 'a' }, { end_line: 5 }], [read('a')]],
      [read('a')],
    ],
    [
      'without success leaves it',
      [files('a'), [read('a')]],
      [files('a'), [{ ...read('a', ''), success: false }]],
      [read('a')],
    ],
    [
      'replaces it in JSON text',
      [files('a'), JSON.stringify(read('a', 'x'))],
      [files('a'), [read('a')]],
      expect.stringContaining('[Outdated'),
    ],
    ['replaces plain text', [files('a'), 'text of a'], [files('a'), [read('a')]], outdated],
    [
      'leaves plain text that holds another file, too',
      [files('a', 'b'), 'text of both'],
      [files('a'), [read('a')]],
      'text of both',
    ],
    [
      'replaces its own image only',
      [
        files('a', 'b'),
        [
          text(JSON.stringify([read('a', 'Successfully read image'), read('b', 'Successfully read image')])),
          image('/9j/'),
          image('/9j/BBBB'),
        ],
      ],
      [files('b'), [read('b')]],
      [expect.anything(), image('/9j/'), text(outdated)],
    ],
  ])('%s', (_, [input, content], [laterInput, laterContent], expected) => {
    const messages = [
      assistant(call('1', 'read_files', input)),
      user(result('1', content)),
      assistant(call('2', 'read_files', laterInput)),
      user(result('2', laterContent)),
    ]
    // With a threshold of 0, a single outdated read is enough for a rewrite.
    const [, earlier, , later] = build(messages, { minOutdatedRewriteBytes: 0 })
    expect(earlier?.content).toEqual([result('1', expected as string)])
    // Compared by identity: the newest result is passed on as the same object, also when its read
    // failed.
    expect(later).toBe(messages[3])
    // A threshold that is never reached turns the replacing off, and the array itself comes back.
    expect(build(messages, { minOutdatedRewriteBytes: Infinity })).toBe(messages)
  })

  // The later read covers the whole file but is longer than the 100 characters allowed, so the
  // earlier lines are still needed. In the second row each content of 60 would fit alone; the JSON
  // text of both is what is too long.
  test.each([
    ['a record', [read('a', 'x'.repeat(200))]],
    ['JSON text', JSON.stringify([read('a', 'x'.repeat(60)), read('b', 'x'.repeat(60))])],
  ])('in full, but too long to be sent whole, leaves its parts: %s', (_, content) => {
    const part = result('1', [read('a')])
    const messages = [
      assistant(call('1', 'read_files', { files: [{ path: 'a', start_line: 5 }] })),
      user(part),
      assistant(call('2', 'read_files', files('a', 'b'))),
      user(result('2', content)),
    ]
    const [, earlier] = build(messages, { minOutdatedRewriteBytes: 0, maxToolResultChars: 100 })
    expect(earlier?.content).toEqual([part])
  })

  // Fifty reads of one file leave 49 outdated ones of 1,000 characters each. Ten of them reach the
  // threshold of 10,000, which makes four rewrites and leaves nine waiting.
  test('changes what the provider has cached only when much has come together', () => {
    const messages: ProviderMessage[] = []
    const builder = new MessageBuilder({ minOutdatedRewriteBytes: 10_000 })
    let sent: ProviderMessage[] = []
    let rewrites = 0
    for (let turn = 0; turn < 50; turn++) {
      const id = `call_${turn}`
      messages.push(assistant(call(id, 'read_files', files('a'))), user(result(id, [read('a', 'x'.repeat(1_000))])))
      const request = builder.buildForApi([...messages])
      // Only the part that was sent before is compared, since messages added at the end are no
      // rewrite. On the first turn that part is empty.
      if (JSON.stringify(request.slice(0, sent.length)) !== JSON.stringify(sent)) rewrites += 1
      sent = request
      // Another builder, as after a restart, sends the same.
      expect(build(messages, { minOutdatedRewriteBytes: 10_000 })).toEqual(request)
    }
    expect(rewrites).toBe(4)
  })

  test('stays replaced when the conversation was made shorter', () => {
    // Two outdated reads of "text of a" come to 18 characters and pass this threshold, while one
    // alone has 9.
    const builder = new MessageBuilder({ minOutdatedRewriteBytes: 15 })
    const reads = ['1', '2', '3'].flatMap((id) => [
      assistant(call(id, 'read_files', files('a'))),
      user(result(id, [read('a')])),
    ])
    const [, , , second] = builder.buildForApi(reads)
    expect(second?.content).toEqual([result('2', [read('a', outdated)])])
    // Just one outdated result is left here, too little to start a rewrite. The builder has to
    // remember that it replaced this one, or the text sent earlier would change back.
    expect(builder.buildForApi(reads.slice(2))[1]).toEqual(second)
  })
})

describe('images', () => {
  test('the newest are kept when not all fit', () => {
    // There is room for two of these images. Counted from the newest, they are the last one and
    // the one nested in the tool result, so the first gives way to a text.
    const mediaBudget = { maxTotalMediaBytes: 8 }
    const nested = user(result('a', [{ query: 'q', result: [image('/9j/')] }]))
    const messages = [user(image('/9j/')), assistant(call('a')), nested, user(image('no image'), image('/9j/'))]
    const [first, , ...others] = build(messages, { mediaBudget })
    expect(first?.content).toEqual([text(expect.stringContaining('omitted'))])
    expect(others).toEqual([nested, user(text(expect.stringContaining('omitted')), image('/9j/'))])
    const unlimited = {
      maxTotalMediaBytes: Infinity,
      maxImageEncodedBytes: Infinity,
      maxImageDecodedBytes: Infinity,
      maxImages: Infinity,
      maxImagesBesideLarge: Infinity,
    }
    // With the limits lifted, even the block whose data is no image goes through, and nothing is
    // copied.
    expect(build(messages, { mediaBudget: unlimited })).toBe(messages)
  })

  test('many are left out in groups, so that most requests leave the old ones as they are', () => {
    // Images go in groups of eight: 21 - 8 leaves 13, at 28 the same eight are missing and 20
    // remain, and at 29 a second group goes, 29 - 16 = 13. Leaving them out one at a time would
    // change old messages with each new image.
    const kept = [20, 21, 28, 29, 36, 37].map((count) => {
      const messages = Array.from({ length: count }, () => user(image('/9j/')))
      return countImages(build(messages, { mediaBudget: { maxTotalMediaBytes: 80 } }))
    })
    expect(kept).toEqual([20, 13, 20, 13, 20, 13])
  })

  test('of the desktop, only the latest are shown', () => {
    const looks = ['1', '2', '3'].flatMap((id) => [
      assistant(call(id, 'desktop_read_window')),
      user({ ...result(id, [text('window'), image('/9j/')]), name: 'desktop_read_window' }),
    ])
    const request = build([user(image('/9j/')), ...looks])
    // Index 2 is the result of the first look, behind the user's image and the first call. Its
    // text stays and only its image goes.
    expect(request[2]?.content).toMatchObject([{ content: [text('window'), text(expect.stringContaining('newer'))] }])
    expect(countImages(request)).toBe(3)
  })
})

describe('text', () => {
  test('is sent as people meant it, and not without end', () => {
    const options = { maxToolResultChars: 60, maxFileContentChars: 70, maxAssistantTextChars: 80 }
    // Each emoji takes two UTF-16 units, so this text has a length of 200 and exceeds all three
    // limits.
    const long = '😀'.repeat(100)
    const messages = [
      user(text('<user_input mode="act">Hi</user_input>'), { type: 'file', path: 'a', content: long }),
      assistant(text(long), call('a')),
      user(result('a', [{ query: long, result: [image('/9j/'.repeat(50))] }])),
    ]
    const [question, answer, results] = build(messages, options)
    expect(question?.content).toMatchObject([text('Hi'), { content: expect.stringMatching(cut) }])
    expect(answer?.content).toMatchObject([text(expect.stringMatching(cut)), call('a')])
    // The image data is 200 characters long as well, yet stays whole under a limit of 60: it is
    // not cut as text.
    expect(results?.content).toMatchObject([
      { content: [{ query: expect.stringMatching(cut), result: [image('/9j/'.repeat(50))] }] },
    ])
    // A cut through the middle of an emoji would leave half a pair, which JSON.stringify writes as
    // such an escape.
    expect(JSON.stringify([question, answer, results])).not.toContain('\\ud83d')
  })

  // May stand below the test that uses it, because tests run only after the whole describe block
  // was read.
  const cut = /^(?:😀)+\n\[\.\.\. \d+ characters left out \.\.\.\]\n(?:😀)+$/u

  test('of a model that repeats a tool call without end is cut early', () => {
    // Hides the helper of the same name. A hundred copies of 39 characters make 3,900, far above
    // the limit of 500.
    const call = '<tool_call>{"name": "look"}</tool_call>'
    const [answer] = build([assistant(text(call.repeat(100)))], { maxAssistantToolMarkupChars: 500 })
    expect(JSON.stringify(answer?.content).length).toBeLessThan(700)
  })

  test('is cut where it is oldest when the whole is too long, and in steps', () => {
    // Each result has 2,500 letters of two bytes, which makes 5,000 bytes. Seven come to 35,000
    // and fit; eight reach 40,000, and their calls come on top.
    const results = (count: number) =>
      Array.from({ length: count }, (_, index) => [
        assistant(call(`${index}`, 'run', { code: 'é'.repeat(10) })),
        user(result(`${index}`, [{ result: 'é'.repeat(2_500) }])),
      ]).flat()
    const sizes = (messages: ProviderMessage[]) =>
      build(messages, { maxTotalTextBytes: 40_000 }).flatMap(({ content }) =>
        (content as ToolResultBlock[]).flatMap((block) =>
          block.type === 'tool_result' ? Buffer.byteLength((block.content[0] as { result: string }).result) : [],
        ),
      )
    const fitting = results(7)
    expect(build(fitting, { maxTotalTextBytes: 40_000 })).toBe(fitting)
    const [first = 0, second = 0, ...others] = sizes(results(8))
    expect(first).toBeLessThanOrEqual(2_000)
    expect(second).toBeLessThan(5_000)
    expect(others.every((size) => size === 5_000)).toBe(true)
    // One more short message does not move the cut, so the part that was sent before stays the
    // same.
    expect(sizes([...results(8), user(text('And now?'))])).toEqual([first, second, ...others])
  })
})

// Values that cannot be used set nothing. '5k' is refused as a result length, whereas the rewrite
// setting takes the number in front and makes 12 of '12kb'. A 0 counts for the rewrite setting but
// not for the text limit.
test.each([
  [{}, {}],
  [
    { RESULT: '50', TEXT: '0', REWRITE: ' Disable ' },
    { maxToolResultChars: 50, minOutdatedRewriteBytes: Infinity },
  ],
  [
    { RESULT: '5k', TEXT: '7', REWRITE: '12kb' },
    { maxTotalTextBytes: 7, minOutdatedRewriteBytes: 12 },
  ],
  [{ REWRITE: '-1' }, {}],
  [{ REWRITE: '0' }, { minOutdatedRewriteBytes: 0 }],
])('the environment %j sets %j', ({ RESULT, TEXT, REWRITE }: Record<string, string>, options) => {
  const env = {
    LOOMDESK_MAX_TOOL_RESULT_CHARS: RESULT,
    LOOMDESK_MAX_REQUEST_TEXT_BYTES: TEXT,
    LOOMDESK_MIN_OUTDATED_REWRITE_BYTES: REWRITE,
  }
  expect(getMessageBuilderOptionsFromEnv(env)).toEqual(options)
})

/** Builds a request and makes sure that the conversation itself stays as it was. */
function build(messages: ProviderMessage[], options?: MessageBuilderOptions): ProviderMessage[] {
  // Has to be a deep copy, as a change inside a nested block would otherwise show on both sides of
  // the comparison.
  const before = structuredClone(messages)
  const request = new MessageBuilder(options).buildForApi(messages)
  expect(messages).toEqual(before)
  return request
}

function user(...content: ContentBlock[]): ProviderMessage {
  return { role: 'user', content }
}

function assistant(...content: ContentBlock[]): ProviderMessage {
  return { role: 'assistant', content }
}

function text(content: string) {
  return { type: 'text' as const, text: content }
}

function image(data: string) {
  return { type: 'image' as const, data, mediaType: 'image/jpeg' }
}

function call(id: string, name = 'run', input: unknown = {}): ContentBlock {
  return { type: 'tool_use', id, name, input }
}

function result(id: string, content: ToolResultBlock['content'] = 'done'): ToolResultBlock {
  return { type: 'tool_result', tool_use_id: id, content }
}

/**
 * Leaves the wording of the added result open. The name is the default one of call.
 */
function missing(id: string) {
  return expect.objectContaining({ tool_use_id: id, name: 'run', is_error: true })
}

/**
 * Paths without line limits stand for reading the files in full.
 */
function files(...paths: string[]) {
  return { files: paths.map((path) => ({ path })) }
}

/** A record as the read tool answers it, which names the file but not the lines. */
function read(path: string, content: unknown = `text of ${path}`) {
  return { query: path, result: content, success: true }
}

function countImages(messages: ProviderMessage[]): number {
  // Finds nested images too. Quotes inside a text are escaped in JSON, so a text that mentions
  // such a block does not count.
  return JSON.stringify(messages).split('"type":"image"').length - 1
}
