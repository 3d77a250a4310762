import { z } from 'zod'
import { channel, LOCAL, SessionInput, type ChannelArea } from '../contract.ts'

/** A private profile that goes with the preview, or that in which the sessions of a project stay signed in. */
export const PreviewBrowserProfile = z.enum(['ephemeral', 'authenticated-opt-in'])
export type PreviewBrowserProfile = z.output<typeof PreviewBrowserProfile>

const Port = z.number().int().min(1).max(65_535)

const PreviewRecipe = z
  .strictObject({
    version: z.literal(1),
    name: z.string().trim().min(1, 'A recipe needs a name.').max(100, 'The name is longer than 100 characters.'),
    command: z.string().trim().min(1, 'A recipe needs a command.'),
    args: z.array(z.string()).default([]),
    env: z.record(z.string().regex(/^[^=\0]+$/), z.string()).default({}),
    /** Below the folder in which the session works. */
    cwd: z.string().min(1).optional(),
    port: Port.optional(),
    /** Both ends are tried as well. */
    portRange: z
      .strictObject({ from: Port, to: Port })
      .refine(({ from, to }) => from <= to, 'The range of ports ends before it begins.')
      .optional(),
    readiness: z
      .strictObject({
        urlPath: z.string().startsWith('/', 'The path of the readiness check begins with "/".').optional(),
        timeoutMs: z.number().int().positive().optional(),
      })
      .optional(),
    cleanup: z.literal('stop-job'),
  })
  .refine(
    ({ port, portRange }) => port === undefined || portRange === undefined,
    'A recipe cannot declare port and portRange together.',
  )

/** How a project is started. */
export type PreviewRecipe = z.output<typeof PreviewRecipe>

/** Fails with what is wrong first, for people. */
export function parsePreviewRecipe(value: unknown, name: string): PreviewRecipe {
  const { data, error } = PreviewRecipe.safeParse(value)
  if (!data) {
    const [issue] = error.issues
    const field = issue?.path.join('.')
    throw new Error(`The recipe "${name}" is not valid: ${field ? `${field}: ` : ''}${issue?.message}`)
  }
  if (data.name !== name) throw new Error(`The recipe "${name}" has another name in itself: "${data.name}".`)
  return data
}

export interface PreviewSettings {
  projectId: string
  /** The person lets previews use the project's profile. */
  authenticatedBrowser: boolean
  /** By name. One that cannot be read has an error in its place. */
  recipes: ({ name: string; recipe: PreviewRecipe } | { name: string; error: string })[]
}

const ProjectInput = SessionInput.extend({ projectId: z.string().min(1) })
const RecipeName = z.string().min(1)

const SettingsInput = z.discriminatedUnion('action', [
  ProjectInput.extend({ action: z.literal('read') }),
  ProjectInput.extend({ action: z.literal('save'), name: RecipeName, recipe: z.unknown() }),
  ProjectInput.extend({ action: z.literal('delete'), name: RecipeName }),
  ProjectInput.extend({ action: z.literal('authenticate'), enabled: z.boolean() }),
  /** Signs all sessions of the project out of its previews. */
  ProjectInput.extend({ action: z.literal('revoke') }),
])

export type PreviewSettingsInput = z.output<typeof SettingsInput>

export const previewChannels = {
  /** Answers the settings as they are then. */
  'preview:settings': channel({ permission: LOCAL, remote: 'local-only' }, SettingsInput).answers<PreviewSettings>(),
} satisfies ChannelArea<'preview'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof previewChannels> {}
}
