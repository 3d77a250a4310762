import { toSlug } from '../slug.ts'

const GROUP = 'plan/'

/** The branch on which a project's plan is worked on. Page and main process have to name it alike. */
export function namePlanBranch(title: string, planId: string): string {
  const readable = toSlug(title, 40)
  return GROUP + [readable, shorten(planId)].filter((part) => part !== '').join('-')
}

/** Whether the branch is that of the plan, which may have had another title when it was made. */
export function isBranchOfPlan(branch: string, planId: string): boolean {
  const name = branch.startsWith(GROUP) ? branch.slice(GROUP.length) : ''
  return /^[a-z0-9-]+$/.test(name) && name.split('-').at(-1) === shorten(planId)
}

function shorten(planId: string): string {
  return planId
    .slice(0, 8)
    .toLowerCase()
    .replaceAll(/[^a-z0-9]/g, '')
}
