import type { PlanItem } from '@loomdesk/ipc/areas/plan'
import type { Project, ProjectPlan } from '@loomdesk/ipc/areas/project'
import { planTree } from '../../../shared/plans/planGraph.ts'
import { LAUNCH_HEADER } from '../../plans/index.ts'

export interface PlanLaunch {
  project: Pick<Project, 'title'>
  plan: ProjectPlan
  items: readonly PlanItem[]
  /** The agent is to go on until each task is done. */
  isAutonomous: boolean
  /** The copy of the project in which the agent works. */
  worktreePath?: string | undefined
  /** Files that the tasks name and the copy lacks, where they lie in the project. */
  missingFiles?: readonly string[] | undefined
  /** The copy does not hold all that others have published. */
  isBehind?: boolean | undefined
  /** The agent is to agree on the plan with the person, and build nothing yet. */
  isRefining?: boolean | undefined
  /** How many agents the model may have at once. */
  maxSubagents?: number | undefined
}

/** What an agent has to know to begin with a project's plan, or to go on where somebody else has left it. */
export function buildPlanLaunchPrompt(launch: PlanLaunch): string {
  const { project, plan, worktreePath, missingFiles = [], isRefining = false } = launch
  const names = `el plan «${plan.title}» del proyecto «${project.title}»`
  const tasks = planTree(launch.items).flatMap(({ item }) => (item.type === 'milestone' ? [] : [item]))
  return [
    isRefining
      ? `La persona quiere repasar contigo ${names}. Tu trabajo es ACORDARLO con ella: pregunta, propón y ajusta las tareas. No construyas nada todavía.`
      : `Vas a ejecutar ${names}.`,
    worktreePath !== undefined &&
      `Trabajas en ${worktreePath}, una copia del proyecto con la rama de este plan. No toques el checkout principal.`,
    isRefining && 'La carpeta docs/plan/ de tu copia de trabajo no es este plan: el plan son las tareas de abajo.',
    describeHandover(plan),
    launch.isBehind &&
      'A tu copia le falta parte de lo publicado. Antes de nada, trae la rama del remoto y únela a la tuya, si aún existe.',
    [LAUNCH_HEADER, ...tasks.map(describeTask)].join('\n\n'),
    missingFiles.length > 0 &&
      `Estos archivos de las tareas no están en tu copia, porque no tienen commit. Léelos en el proyecto:\n${missingFiles.map((path) => `- ${path}`).join('\n')}`,
    tasks.length === 0 && 'Todavía no tiene ninguna.',
    'Lee el plan con plan_get y cámbialo con plan_update.',
    ...(isRefining ? [] : describeWork(launch)),
    'Si algo pasa a comportarse de otra manera, anótalo en el documento del proyecto con project_note: qué cambia y POR QUE. NO anotes cambios de codigo: si algo se comporta igual, no va ahi.',
  ]
    .filter((section) => typeof section === 'string')
    .join('\n\n')
}

function describeWork({ isAutonomous, maxSubagents }: PlanLaunch): string[] {
  const goal = 'El objetivo es dejar TODAS las tareas de este plan cerradas, sin parar entre una y otra.'
  return [
    'Pon cada tarea en "in_progress" al empezarla y en "done" en cuanto esté terminada y comprobada: entonces LoomDesk guarda tus cambios en un commit de la rama y lo publica.',
    ...(isAutonomous ? [goal] : []),
    ...(maxSubagents === undefined ? [] : [`Puedes tener como mucho ${maxSubagents} subagentes a la vez.`]),
  ]
}

function describeTask(item: PlanItem, index: number): string {
  const { status, title, doneWhen, agent, model, effort, dependsOn = [] } = item
  const facts = [
    ['Terminada cuando', doneWhen],
    ['Perfil', agent],
    ['Modelo', model],
    ['Effort', effort],
    ['Depende de', dependsOn.join(', ')],
  ]
  return [
    `${index + 1}. [${status}] ${title.replaceAll(/\s+/g, ' ')}`,
    ...facts.flatMap(([label, text]) => (text ? [`   ${label}: ${text}`] : [])),
  ].join('\n')
}

/** A conversation stays on its computer. What travels is the plan, its branch and this note. */
function describeHandover(plan: ProjectPlan): string | undefined {
  const { handoffSummary, handoffBy, handoffAt, lastPushedCommit, branch, prUrl } = plan
  if (!handoffSummary) return undefined
  const by = handoffBy ? ` por ${handoffBy}` : ''
  const on = handoffAt ? `, el ${handoffAt.slice(0, 10)}` : ''
  return [
    `## Te lo dejaron a medias\nEste plan lo trabajó alguien antes y lo cedió${by}${on}. Esto es lo que dejó escrito:`,
    handoffSummary,
    ...(lastPushedCommit
      ? [
          `Su trabajo está publicado en ${branch ? `\`${branch}\`` : 'su rama'}, hasta el commit \`${lastPushedCommit.slice(0, 7)}\`. Tu copia parte de ahí: no vuelvas a hacer lo que ya está hecho, y mira el historial antes de rehacer nada.`,
        ]
      : []),
    ...(prUrl ? [`La revisión abierta está en ${prUrl}.`] : []),
  ].join('\n\n')
}
