import { hash } from 'node:crypto'

const LONGEST_NAME = 64
const DIGEST_LENGTH = 8

/** The name by which agents call a server's tool: one that every model API accepts, and no other tool has. */
export function toMcpToolName(serverName: string, toolName: string): string {
  const name = `${serverName}__${toolName}`
  // Where one of them ends and the other begins could not be told.
  const isAmbiguous = serverName.includes('__') || serverName.endsWith('_')
  if (!isAmbiguous && name.length <= LONGEST_NAME && /^[a-z][\w-]*$/i.test(name)) return name
  const digest = hash('sha256', JSON.stringify([serverName, toolName])).slice(0, DIGEST_LENGTH)
  const readable = name.replaceAll(/[^\w-]+/g, '_').replace(/^(?![a-z])/i, 'mcp_')
  return `${readable.slice(0, LONGEST_NAME - 1 - DIGEST_LENGTH)}_${digest}`
}
