import type { PreviewRecipe } from '@loomdesk/ipc/areas/preview'
import { PREVIEW_PORT_PLACEHOLDER } from '@loomdesk/ipc/constants/preview'

type PortMode = 'auto' | 'fixed' | 'range'

/** A recipe as the person types it. */
export interface RecipeForm {
  name: string
  command: string
  /** As JSON, like `env`. */
  args: string
  env: string
  cwd: string
  portMode: PortMode
  port: string
  from: string
  to: string
  urlPath: string
  timeoutMs: string
}

export const emptyForm: RecipeForm = {
  name: '',
  command: '',
  args: '[]',
  env: '{}',
  cwd: '',
  portMode: 'auto',
  port: '',
  from: '',
  to: '',
  urlPath: '/',
  timeoutMs: '',
}

export function toForm({ name, command, args, env, cwd, port, portRange, readiness }: PreviewRecipe): RecipeForm {
  return {
    name,
    command,
    args: JSON.stringify(args, null, 2),
    env: JSON.stringify(env, null, 2),
    cwd: cwd ?? '',
    portMode: portRange ? 'range' : port === undefined ? 'auto' : 'fixed',
    port: String(port ?? ''),
    from: String(portRange?.from ?? ''),
    to: String(portRange?.to ?? ''),
    urlPath: readiness?.urlPath ?? '',
    timeoutMs: String(readiness?.timeoutMs ?? ''),
  }
}

/** What cannot be right of the ports, the path and the wait, as the key of a text. */
export function findMistake(
  form: RecipeForm,
): 'preview.wrongPath' | 'preview.wrongPort' | 'preview.wrongWait' | undefined {
  const { portMode, port, from, to } = form
  const ports = { auto: [], fixed: [port], range: [from, to] }[portMode]
  if (!ports.every(isPort) || (portMode === 'range' && Number(from) > Number(to))) return 'preview.wrongPort'
  if (!/^(\/|$)/.test(form.urlPath.trim())) return 'preview.wrongPath'
  return /^(0*[1-9]\d*)?$/.test(form.timeoutMs.trim()) ? undefined : 'preview.wrongWait'
}

function isPort(text: string): boolean {
  return /^\d+$/.test(text.trim()) && Number(text) >= 1 && Number(text) <= 65_535
}

/** Fails for arguments and an environment that are no JSON. All else is checked where it is stored. */
export function toRecipe(form: RecipeForm): { name: string } & Record<string, unknown> {
  const { portMode, port, from, to } = form
  const [cwd, urlPath, timeoutMs] = [form.cwd.trim(), form.urlPath.trim(), form.timeoutMs.trim()]
  return {
    version: 1,
    cleanup: 'stop-job',
    name: form.name.trim(),
    command: form.command.trim(),
    args: JSON.parse(form.args) as unknown,
    env: JSON.parse(form.env) as unknown,
    ...(cwd && { cwd }),
    ...(portMode === 'fixed' && { port: Number(port) }),
    ...(portMode === 'range' && { portRange: { from: Number(from), to: Number(to) } }),
    ...((urlPath || timeoutMs) && {
      readiness: { ...(urlPath && { urlPath }), ...(timeoutMs && { timeoutMs: Number(timeoutMs) }) },
    }),
  }
}

/** Whether the server could learn on which port it is expected. */
export function namesPort({ portMode, command, args, env }: RecipeForm): boolean {
  return portMode === 'fixed' || [command, args, env].some((text) => text.includes(PREVIEW_PORT_PLACEHOLDER))
}
