import { join } from 'node:path'
import { findFiles, type Refused } from './findFiles.ts'
import { type FileReading, InstructionFiles } from './instructionFiles.ts'
import { type Instructions, parseInstructions } from './parseInstructions.ts'
import { DEPRECATED_CONFIG_DIR, type InstructionHome, resolveRulesConfigSearchPaths } from './searchPaths.ts'

/** Rules go with each request, so a repository may not bring any amount. */
const PROJECT_RULE_BYTES = 64 * 1024
const OWN_RULE_BYTES = 1024 * 1024

/** All that some projects say to a program that reads a file of its own. */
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
    for (const file of files) {
      const limit = file.place.project === undefined ? OWN_RULE_BYTES : PROJECT_RULE_BYTES
      if (file.path !== projectTextPath) {
        listing.rules.push(this.#rules.read(file, limit))
        continue
      }
      const reading = this.#texts.read(file, limit)
      if (!MENTION_OF_RULES.test(reading.content ?? '')) listing.projectText = reading
    }
    return listing
  }
}

function isRuleFile(name: string): boolean {
  return /\.(?:md|markdown)$/i.test(name) || name === DEPRECATED_CONFIG_DIR
}
