/*
 * Checks that an answer too long for the conversation can be put together again without loss. The
 * first part comes from the shortened text, the others from the reading tool, which is called each
 * time with the offset that the last step gave. The joined text must equal the whole, with its
 * secrets replaced.
 */
import { expect, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { SessionFiles, ToolArtifactStore } from '../artifacts/index.ts'
import { boundMcpOutput, createMcpOutputReadTool } from './mcpOutput.ts'

/**
 * The replacement is shorter than the secret, so offsets counted in the raw text would not fit the
 * saved one.
 */
const lines = Array.from({ length: 3_000 }, (_, index) => `${index} sk-a-very-long-secret`).join('\n')

// The "a" makes each emoji begin at an odd index, so the cut at 30,000 would split one and moves
// to 29,999. Slices of 1, 2 and 3 then each yield one whole emoji, and the last size reaches the
// end.
test.each([
  ['with secrets', lines, [30_000], lines.replaceAll('sk-a-very-long-secret', '[REDACTED]')],
  ['of emoji', `a${'🌲'.repeat(15_010)}`, [1, 2, 3, 30_000], `a${'🌲'.repeat(15_010)}`],
])('a long answer %s is read on where it was cut', async (_, answer, sizes, whole) => {
  const store = new ToolArtifactStore({
    files: new SessionFiles(useFolder()),
    listSecrets: () => ['sk-a-very-long-secret'],
    now: () => 1,
  })
  const context = { sessionId: 's', agentId: 'a', iteration: 1 }
  const [block] = await boundMcpOutput([{ type: 'text', text: answer }], context, store)
  const shown = block?.type === 'text' ? block.text : ''
  const [, start = '', place, artifactId] =
    /^([^]*)\n\[Cut after .* offset (\d+) .* artifactId "(.*)"\.\]$/.exec(shown) ?? []
  const tool = createMcpOutputReadTool(store)
  let read = start
  let offset: number | null = Number(place)
  for (const maxChars of sizes) {
    const slice = await tool.execute({ artifactId, offset, maxChars }, context)
    const { content, nextOffset } = slice as { content: string; nextOffset: number | null }
    read += content.replace('[UNTRUSTED MCP OUTPUT] ', '')
    offset = nextOffset
  }
  expect(read).toBe(whole)
  expect(offset).toBeNull()
})
