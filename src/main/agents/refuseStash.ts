import type { AgentTool } from '@loomdesk/engine-shared'

/** Options of git itself may stand before the command. To look at stashes changes nothing. */
const STASH = /\bgit(?:\s+-\S+(?:\s+(?!stash\b)[^-\s]\S*)?)*\s+stash\b(?!\s+(?:list|show)\b)/

/** All worktrees of a repository have one stash: what an agent takes from it in a copy may be the person's. */
export function refuseStash(tool: AgentTool): AgentTool {
  if (tool.name !== 'run_commands') return tool
  return {
    ...tool,
    execute: async (input, context) => {
      if (STASH.test(JSON.stringify(input))) {
        throw new Error('This copy shares its stash with the user. Commit to your own branch instead of `git stash`.')
      }
      return tool.execute(input, context)
    },
  }
}
