/** Everything that a role in an organization can allow. A code stays for good: custom roles are stored with it. */
const descriptions = {
  'org:invite-members': {
    en: 'Invite people to the organization',
    es: 'Invitar a personas a la organización',
  },
  'project:launch': { en: 'Start sessions', es: 'Iniciar sesiones' },
  'project:approve': { en: 'Comment on the changes of a session', es: 'Comentar los cambios de una sesión' },
  'project:refine': { en: 'Edit plans', es: 'Editar planes' },
  'project:assign-agent': {
    en: 'Choose the agent that works on a task of a plan',
    es: 'Elegir el agente que trabaja en una tarea de un plan',
  },
  'project:archive': { en: 'Delete sessions', es: 'Eliminar sesiones' },
} as const satisfies Record<`${string}:${string}`, { en: string; es: string }>

export type PermissionCode = keyof typeof descriptions

export interface Permission {
  code: PermissionCode
  /** In English, for places without a catalogue of texts. */
  description: string
  /** The key of the description in `permissionTexts`. */
  descriptionKey: string
}

export const PERMISSIONS: readonly Permission[] = codes().map((code) => ({
  code,
  description: descriptions[code].en,
  descriptionKey: descriptionKey(code),
}))

/** The descriptions by key, for the interface's catalogue of each language. */
export const permissionTexts = { en: textsIn('en'), es: textsIn('es') }

const known: ReadonlySet<string> = new Set(codes())

export function isPermissionCode(text: string): text is PermissionCode {
  return known.has(text)
}

/** Answers the code, or throws when there is no such permission. */
export function assertPermission(text: string): PermissionCode {
  if (!isPermissionCode(text)) throw new Error(`Unknown permission: "${text}".`)
  return text
}

function codes(): PermissionCode[] {
  return Object.keys(descriptions) as PermissionCode[]
}

function descriptionKey(code: PermissionCode): string {
  return `permissions.${code.replace(':', '.')}`
}

function textsIn(language: 'en' | 'es'): Record<string, string> {
  return Object.fromEntries(codes().map((code) => [descriptionKey(code), descriptions[code][language]]))
}
