/*
 * Turns the listings of both catalogues into the plain records that people see, leaving out the
 * texts themselves. Project text, rules and commands pass through the same describe(), and
 * commands then get their kind, description and switches. Refused files are listed too, so that
 * their problem can be shown.
 */
import { basename } from 'node:path'
import {
  canSwitch,
  type CommandFile,
  type CommandListing,
  type FileReading,
  type Instructions,
  type RuleListing,
  toCommandId,
} from '@loomdesk/engine-core/instructions'
import type { InstructionListing, InstructionSource } from '@loomdesk/ipc/areas/instructions'
import { describeManagedSkill } from './managedSkills.ts'

/** What people see of their instructions, with what is wrong with them. */
export function listInstructions(
  { projectText, rules, refused }: RuleListing,
  commands: CommandListing,
  language: 'en' | 'es' | undefined,
): InstructionListing {
  // Without its content the project's own text passes saysSomething() only if it has a problem.
  // One that reads well is therefore not listed.
  const text = projectText && { ...projectText, content: undefined }
  return {
    rules: [...(text ? [text] : []), ...rules.filter(saysSomething), ...refused].map(describe),
    commands: [
      ...commands.files.filter(saysSomething).map((file) => {
        const description = findDescription(file, language)
        return {
          ...describe(file),
          kind: file.kind,
          ...(description && { description }),
          hidden: file.isHidden,
          switchable: canSwitch(file),
        }
      }),
      ...commands.refused.map((file) => ({
        ...describe(file),
        kind: 'skill' as const,
        hidden: false,
        switchable: false,
      })),
    ],
  }
}

function findDescription({ place, content }: CommandFile, language: 'en' | 'es' | undefined): string | undefined {
  // A managed skill without an entry for its id gets no description here, not even the one in its
  // file.
  return place.isManaged && content ? describeManagedSkill(toCommandId(content.name), language) : content?.description
}

/** An empty file is as good as none. */
function saysSomething({ content, problem }: FileReading<unknown>): boolean {
  return content !== undefined || problem !== undefined
}

type Described = FileReading<Pick<Instructions, 'disabled' | 'name'>>

/**
 * Without content the name is that of the file with its extension, and the entry counts as
 * switched on.
 */
function describe({ path, place, content, problem }: Described): InstructionSource {
  return {
    name: content?.name ?? basename(path),
    path,
    ofProject: place.project !== undefined,
    ...(place.isManaged && { managed: true }),
    disabled: content?.disabled ?? false,
    ...(problem && { problem }),
  }
}
