import { join } from 'node:path'
import { findFiles, type FoundFile, type Refused } from './findFiles.ts'
import { type FileReading, InstructionFiles } from './instructionFiles.ts'
import { type Instructions, parseInstructions } from './parseInstructions.ts'
import { DEPRECATED_CONFIG_DIR, type InstructionHome, resolveRulesConfigSearchPaths } from './searchPaths.ts'

/** Rules go with each request, so a repository may not bring any amount. */
const PROJECT_RULE_BYTES = 64 * 1024
/** All of them together, which are about thirty thousand tokens. */
const PROJECT_RULES_BYTES = 128 * 1024
const OWN_RULE_BYTES = 1024 * 1024

/** The whole text of a `CLAUDE.md` that only points to the rules in `AGENTS.md`. */
const MENTION_OF_RULES = /^@(?:\.\/)?AGENTS\.md$/i

export interface RuleListing {
  /** What the project's `CLAUDE.md` says beyond the rules. */
  projectText?: FileReading<string>
  rules: FileReading<Instructions>[]
  refused: Refused[]
}

/** The rules that people and their projects have written for agents. Each look at them finds what the files say now. */
export class RuleCatalogue {
  readonly #home: InstructionHome
  readonly #rules = new InstructionFiles((text, name) => parseInstructions('rule', text, name))
  readonly #texts = new InstructionFiles((text) => text.trim())

  constructor(home: InstructionHome) {
    this.#home = home
  }

  /** Where it looks. What lies further up stands first in the prompt. */
  listRoots(workspacePath?: string): string[] {
    return resolveRulesConfigSearchPaths({ homeDir: this.#home.homeDir, workspacePath }).map(({ path }) => path)
  }

  list(workspacePath?: string): RuleListing {
    if (this.#home.isIsolated()) return { rules: [], refused: [] }
    const places = resolveRulesConfigSearchPaths({ homeDir: this.#home.homeDir, workspacePath })
    const projectTextPath = workspacePath && join(workspacePath, 'CLAUDE.md')
    if (projectTextPath) places.push({ path: projectTextPath, project: workspacePath })

    const { files, refused } = findFiles(places, isRuleFile)
    const listing: RuleListing = { rules: [], refused }
    let bytesOfProject = 0
    const fits = ({ place, stats }: FoundFile) => {
      if (place.project === undefined) return true
      const isFitting = bytesOfProject + stats.size <= PROJECT_RULES_BYTES
      if (isFitting) bytesOfProject += stats.size
      return isFitting
    }
    for (const file of files) {
      const limit = file.place.project === undefined ? OWN_RULE_BYTES : PROJECT_RULE_BYTES
      if (file.path !== projectTextPath) {
        const reading = this.#rules.read(file, limit)
        const isCounting = reading.content !== undefined && !reading.content.disabled
        listing.rules.push(isCounting && !fits(file) ? refuse(file) : reading)
        continue
      }
      const reading = this.#texts.read(file, limit)
      if (MENTION_OF_RULES.test(reading.content ?? '')) continue
      listing.projectText = reading.content !== undefined && !fits(file) ? refuse(file) : reading
    }
    return listing
  }
}

function refuse({ path, place }: FoundFile): Refused {
  return { path, place, problem: { reason: 'together', detail: `${PROJECT_RULES_BYTES / 1024} KB` } }
}

function isRuleFile(name: string): boolean {
  return /\.(?:md|markdown)$/i.test(name) || name === DEPRECATED_CONFIG_DIR
}
