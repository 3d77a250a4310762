import { expect, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { SessionFiles, ToolArtifactStore } from '../artifacts/index.ts'
import { boundMcpOutput, createMcpOutputReadTool } from './mcpOutput.ts'

test('a long answer with secrets is read on where it was cut', async () => {
  const store = new ToolArtifactStore({
    files: new SessionFiles(useFolder()),
    listSecrets: () => ['sk-a-very-long-secret'],
    now: () => 1,
  })
  const lines = Array.from({ length: 3_000 }, (_, index) => `${index} sk-a-very-long-secret`)
  const context = { sessionId: 's', agentId: 'a', iteration: 1 }
  const [block] = await boundMcpOutput([{ type: 'text', text: lines.join('\n') }], context, store)
  const shown = block?.type === 'text' ? block.text : ''
  const [, start = '', offset, artifactId] =
    /^([^]*)\n\[Cut after .* offset (\d+) .* artifactId "(.*)"\.\]$/.exec(shown) ?? []
  const input = { artifactId, offset: Number(offset), maxChars: 30_000 }
  const rest = (await createMcpOutputReadTool(store).execute(input, context)) as { content: string }
  const whole = start + rest.content.replace('[UNTRUSTED MCP OUTPUT] ', '')
  expect(whole).toBe(lines.map((line) => line.replace('sk-a-very-long-secret', '[REDACTED]')).join('\n'))
})
