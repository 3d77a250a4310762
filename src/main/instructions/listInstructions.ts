import { basename } from 'node:path'
import type { InstructionListing, InstructionSource } from '@loomdesk/ipc/areas/instructions'
import type { FileReading } from './instructionFiles.ts'
import type { Instructions } from './parseInstructions.ts'
import type { RuleListing } from './ruleCatalogue.ts'

/** What people see of their instructions, with what is wrong with them. */
export function listInstructions({ projectText, rules, refused }: RuleListing): InstructionListing {
  const text = projectText && { ...projectText, content: undefined }
  const counting = rules.filter(({ content, problem }) => content ?? problem)
  return { rules: [...(text ? [text] : []), ...counting, ...refused].map(describe) }
}

function describe({ path, place, content, problem }: FileReading<Instructions>): InstructionSource {
  return {
    name: content?.name ?? basename(path),
    path,
    ofProject: place.project !== undefined,
    disabled: content?.disabled ?? false,
    ...(problem && { problem }),
  }
}
