import { channel, LOCAL, ofSession, SessionInput, type ChannelArea } from '../contract.ts'

export interface LanguageProvider {
  id: string
  languageIds: readonly string[]
  fileExtensions: readonly string[]
  capabilities: readonly ('diagnostics' | 'references' | 'symbols')[]
  /** The program behind it. */
  command: string
  version?: string
  installPolicy: 'bundled'
}

export interface LanguageStatus {
  /** The analysis of a workspace is off until an agent needs it, and again after a rest. */
  state: 'off' | 'ready' | 'working'
  /** Why the last question could not be answered. */
  lastError?: string
  providers: readonly LanguageProvider[]
}

export const lspChannels = {
  /** What can be analysed in the session's workspace, and how that goes. */
  'lsp:status': channel({ permission: LOCAL, remote: ofSession('read') }, SessionInput).answers<LanguageStatus>(),
} satisfies ChannelArea<'lsp'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof lspChannels> {}
}
