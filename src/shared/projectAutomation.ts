import type { AutomationCreateInput } from '@loomdesk/ipc/areas/scheduler'

/**
 * What an automation has that works in a project. A run that was missed, or would begin beside an earlier one, is left out:
 * nothing piles up behind anybody's back.
 */
export function describeProjectAutomation(
  projectPath: string,
  timezone: string,
): Pick<AutomationCreateInput, 'owner' | 'policy' | 'target' | 'workspaceRoot'> {
  return {
    workspaceRoot: projectPath,
    owner: { scope: 'project', id: projectPath },
    target: { type: 'model-session', id: projectPath },
    policy: {
      timezone,
      dst: 'shift-forward',
      misfire: 'skip',
      catchUp: 'none',
      overlap: 'skip',
      concurrency: { maxConcurrent: 1, scope: 'schedule' },
    },
  }
}
