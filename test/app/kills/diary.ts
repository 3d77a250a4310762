import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { AnswerPart, ModelRequest } from '../../support/modelServer/index.ts'
import { run } from './runCommand.ts'

const FILE = 'diary.txt'
const ORDER = /Write (\S+) into the diary/g

/** What tells an agent to write a word into a file of its folder, where everybody sees how often it has done so. */
export const orderToWrite = (word: string) => `Write ${word} into the diary`

/** What the agent does then. */
export function writeIntoDiary({ turns }: ModelRequest): AnswerPart | undefined {
  const word = turns.flatMap(({ role, text }) => (role === 'user' ? [...text.matchAll(ORDER)] : [])).at(-1)?.[1]
  if (word === undefined) return undefined
  // A result may also say that the command was cut short.
  const hasWritten = turns.some(({ results }) => results.some(({ text }) => text.includes(`written: ${word}`)))
  return hasWritten ? 'It is written.' : run(`sleep 0.1; echo ${word} >> ${FILE} && echo "written: ${word}"`)
}

export function countInDiary(folder: string, word: string): number {
  const path = join(folder, FILE)
  return existsSync(path)
    ? readFileSync(path, 'utf8')
        .split('\n')
        .filter((line) => line === word).length
    : 0
}
