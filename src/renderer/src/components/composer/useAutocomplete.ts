import type { SkillRow } from '@loomdesk/ipc/areas/instructions'
import { useDeferredValue, useEffect, useState } from 'react'
import type { ComposerPlace } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { matchesPath } from '../../../../shared/matchesPath.ts'
import { listSlashCommands } from './slashCommands.ts'

export interface Suggestions {
  /** "/" offers commands, "@" files of the workspace. */
  kind: '/' | '@'
  /** What is being written, from its "/" or "@" to the caret. */
  token: string
  options: readonly { value: string; hint?: string | undefined; path?: string }[]
}

/** What could be meant by the word that ends at the caret. `written` is the text up to there. */
export function useAutocomplete(written: string, workspace: ComposerPlace): Suggestions | undefined {
  const { t } = useTranslation()
  const token = lastToken(written)
  const paths = useFilePaths(lastToken(useDeferredValue(written)), workspace)
  const isCommand = token.startsWith('/') && token === written
  const skills = useSkills(isCommand, workspace)

  if (isCommand) {
    const commands = [
      ...listSlashCommands().map(([value, description]) => ({ value, hint: t(description) })),
      ...skills.map(({ id, description }) => ({ value: `/${id}`, hint: description })),
    ]
    const options = commands.filter(({ value }) => value.startsWith(token.toLowerCase()))
    return options.length > 0 ? { kind: '/', token, options } : undefined
  }
  if (!token.startsWith('@')) return undefined
  // Until the next answer arrives, the paths of the last one are shown that still match.
  const query = queryOf(token)
  const options = paths.filter((path) => matchesPath(path, query)).map((path) => ({ value: mention(path), path }))
  return query && options.length > 0 ? { kind: '@', token, options } : undefined
}

const noSkills: readonly SkillRow[] = []

/** The skills and commands that can be typed there, read each time that the person begins one. */
function useSkills(isWanted: boolean, { sessionId, folder }: ComposerPlace): readonly SkillRow[] {
  const [skills, setSkills] = useState(noSkills)
  useEffect(() => {
    if (!isWanted) return undefined
    let isCurrent = true
    invoke('skill:list', { sessionId, folder }).then(
      (found) => isCurrent && setSkills(found.filter(({ disabled }) => !disabled)),
      () => isCurrent && setSkills(noSkills),
    )
    return () => {
      isCurrent = false
    }
  }, [isWanted, sessionId, folder])
  return skills
}

const none: readonly string[] = []

function useFilePaths(token: string, { sessionId, folder }: ComposerPlace): readonly string[] {
  const [paths, setPaths] = useState(none)
  const query = token.startsWith('@') ? queryOf(token) : ''
  useEffect(() => {
    const place = sessionId ? { sessionId } : folder && { folder }
    if (!query || !place) return undefined
    let isCurrent = true
    const timer = setTimeout(() => {
      invoke('fs:glob', { ...place, query, limit: 8 }).then(
        (found) => isCurrent && setPaths(found),
        () => isCurrent && setPaths(none),
      )
    }, 120)
    return () => {
      isCurrent = false
      clearTimeout(timer)
    }
  }, [query, sessionId, folder])
  return paths
}

/** A word, or the beginning of a name in quotes, which may have blanks. */
function lastToken(text: string): string {
  // Nobody looks for something longer, and a pasted text without spaces would take long to search.
  return /(?<!\S)@"[^"\n]*$|\S*$/.exec(text.slice(-200))![0]
}

function queryOf(token: string): string {
  return token.replace(/^@"?/, '')
}

/** Writes the mention of a file: in quotes when a part of its name would be taken for the sentence around it. */
function mention(path: string): string {
  return /\s|[^\p{L}\p{N}]$/u.test(path) ? `@"${path}"` : `@${path}`
}
