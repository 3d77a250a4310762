import { basename } from 'node:path'
import {
  canSwitch,
  type CommandListing,
  type FileReading,
  type Instructions,
  type RuleListing,
} from '@loomdesk/engine-core'
import type { InstructionListing, InstructionSource } from '@loomdesk/ipc/areas/instructions'

/** What people see of their instructions, with what is wrong with them. */
export function listInstructions(
  { projectText, rules, refused }: RuleListing,
  commands: CommandListing,
): InstructionListing {
  const text = projectText && { ...projectText, content: undefined }
  return {
    rules: [...(text ? [text] : []), ...rules.filter(saysSomething), ...refused].map(describe),
    commands: [
      ...commands.files.filter(saysSomething).map((file) => ({
        ...describe(file),
        kind: file.kind,
        ...(file.content?.description && { description: file.content.description }),
        hidden: file.isHidden,
        switchable: canSwitch(file),
      })),
      ...commands.refused.map((file) => ({
        ...describe(file),
        kind: 'skill' as const,
        hidden: false,
        switchable: false,
      })),
    ],
  }
}

/** An empty file is as good as none. */
function saysSomething({ content, problem }: FileReading<unknown>): boolean {
  return content !== undefined || problem !== undefined
}

type Described = FileReading<Pick<Instructions, 'disabled' | 'name'>>

function describe({ path, place, content, problem }: Described): InstructionSource {
  return {
    name: content?.name ?? basename(path),
    path,
    ofProject: place.project !== undefined,
    disabled: content?.disabled ?? false,
    ...(problem && { problem }),
  }
}
