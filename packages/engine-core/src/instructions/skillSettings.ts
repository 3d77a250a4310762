import { win32 } from 'node:path'

const RESOURCE_KINDS = { assets: 'asset', scripts: 'script', tests: 'test', examples: 'example' } as const

/** What a skill of the application's own folders says of itself. */
export interface SkillSettings {
  /** The names of tools that it cannot do without. */
  dependencies?: readonly string[]
  /** Files beside it that go along. */
  resources?: readonly SkillResource[]
}

export interface SkillResource {
  kind: (typeof RESOURCE_KINDS)[keyof typeof RESOURCE_KINDS]
  /** Relative to the skill's folder. */
  path: string
}

export function readSkillSettings(frontmatter: Record<string, unknown>): SkillSettings {
  const dependencies = readStrings(frontmatter, 'dependencies')
  const resources = Object.entries(RESOURCE_KINDS).flatMap(([field, kind]) =>
    readStrings(frontmatter, field).map((path) => {
      const isConfined = !win32.isAbsolute(path) && !/^[a-z]:/i.test(path) && !path.split(/[/\\]/).includes('..')
      if (!isConfined) throw new Error(`Skill frontmatter field '${field}' must contain relative confined paths.`)
      return { kind, path }
    }),
  )
  return { ...(dependencies.length > 0 && { dependencies }), ...(resources.length > 0 && { resources }) }
}

function readStrings(frontmatter: Record<string, unknown>, field: string): string[] {
  const value = frontmatter[field] ?? []
  if (!Array.isArray(value) || !value.every((item) => typeof item === 'string')) {
    throw new Error(`Skill frontmatter field '${field}' must be an array of strings.`)
  }
  const texts = value.map((text) => text.trim())
  if (texts.includes('')) throw new Error(`Skill frontmatter field '${field}' cannot contain empty values.`)
  return texts
}
