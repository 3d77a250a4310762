import type { Answer } from '../support/modelServer/index.ts'

/** Calls a tool with the references that the last outline of the page gives to elements of these names. */
export const act = (tool: string, names: Record<string, string>, input: object = {}): Answer => {
  return ({ turns }) => {
    const outline = turns.flatMap(({ results }) => results).findLast(({ text }) => text.includes('RootWebArea'))?.text
    const refs = Object.entries(names).map(([field, name]) => [
      field,
      new RegExp(`\\[(\\w+)\\]\\n *name: "${name}"`).exec(outline ?? '')?.[1],
    ])
    return { call: tool, input: { ...input, ...Object.fromEntries(refs) } }
  }
}
