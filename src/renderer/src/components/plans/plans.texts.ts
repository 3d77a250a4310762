/**
 * Holds the words for plans in English and Spanish and makes their keys known to the type of all
 * texts. The English object sets the shape: the Spanish one is checked against it, and the
 * declaration at the end merges it into the shared interface. Other code names a text by its path
 * as a string, so “plans.actionRead” leads to the entry actionRead in the group plans. Renaming a
 * group or an entry therefore means changing those strings as well. Parts in double braces are
 * filled in by name when a text is shown.
 */
const en = {
  plans: {
    actionBegin: 'Going over to planning',
    actionEnd: 'Showing the plan',
    actionRead: 'Reading the plan',
    actionUpdate: 'Updating the plan',
    askBegin: 'Plan first, before anything is changed?',
    begun: 'went over to planning',
    ended: 'showed the plan',
    read: 'read the plan',
    updated: 'updated the plan',
    wentOn: 'The agent goes on with the plan',
    agentsEnded: 'The agent looks at what the others have done',
    ultraHint: 'Several agents do the tasks of the plan side by side, and review each other.',
    ultraFailed: 'The agents stay as they were',
    fastHint: 'The fastest agents are chosen, whatever they cost.',
  },
  planFailure: {
    damaged: 'The file with the plan of this session is damaged. Start the plan anew; what it held is kept in {{path}}',
  },
  planRefusal: {
    blindModel:
      'The model “{{modelId}}” takes no pictures, but the task “{{title}}” has some: {{files}}. Choose another model, or remove the pictures.',
    nothingReady: 'No task is ready. What is left is blocked, or waits for another task.',
    planning: 'The agent is only planning. Let it end plan mode first.',
    unknownModel:
      'Nobody knows whether the model “{{modelId}}” takes pictures, but the task “{{title}}” has some: {{files}}. Choose another model, or say in the settings of the model that it does.',
    working: 'The agent is working already.',
  },
  blockedTask: {
    noVerdict: 'The agent did not say whether its work is done:',
    rounds: 'The review has requested changes {{limit}} times. The last ones:',
    copyGone: 'The copy with the work on this task is gone:',
    oldGit: 'The work waits for git 2.39 or later, which brings it to your branch.',
    stopped: 'You have stopped the agent.',
    changed: 'The task was changed while an agent worked on it. Reopen it to have it done as it stands now.',
    path: 'The task is to change “{{path}}”, which is no path in the folder.',
    pinned: 'You have set the state of this task yourself, so agents leave it as it is.',
    noAgent: 'None of the agents chosen for this task can do it:',
    unknownAgent: 'There is no agent profile “{{agent}}”.',
    noModel: 'The model of the agent “{{agent}}” is not available.',
    unknownModel: 'The model “{{model}}” is not available.',
    noPrice: 'The cheapest agent cannot be found: nobody knows what the model of “{{agent}}” costs.',
    noSpeed: 'The fastest agent is not known yet. Switch RaridAzevu off until each of them has worked once.',
  },
  ultraRefusal: {
    onlyReviews: 'This session only reviews. It gives no tasks to other agents.',
    ultradeskFirst: 'Switch on Ultradesk first.',
    sharedPlan: 'The agents of “{{title}}” work on this plan already. Pause it there first.',
  },
}

/**
 * The type demands the same groups and entries as in English, so a forgotten translation does not
 * compile. It sees only strings, though, and does not compare the placeholders: blindModel needs
 * modelId, title and files in both languages, spelled alike, and that has to be kept by hand. The
 * English object must not be made constant with “as const”, or each Spanish text would have to
 * equal the English one.
 */
const es: typeof en = {
  plans: {
    actionBegin: 'Pasando a planificar',
    actionEnd: 'Mostrando el plan',
    actionRead: 'Leyendo el plan',
    actionUpdate: 'Actualizando el plan',
    askBegin: '¿Planificar primero, antes de cambiar nada?',
    begun: 'pasó a planificar',
    ended: 'mostró el plan',
    read: 'leyó el plan',
    updated: 'actualizó el plan',
    wentOn: 'El agente sigue con el plan',
    agentsEnded: 'El agente mira lo que han hecho los demás',
    ultraHint: 'Varios agentes hacen a la vez las tareas del plan y se revisan entre ellos.',
    ultraFailed: 'Los agentes siguen como estaban',
    fastHint: 'Se eligen los agentes más rápidos, cuesten lo que cuesten.',
  },
  planFailure: {
    damaged:
      'El archivo con el plan de esta sesión está dañado. Empieza el plan de nuevo; lo que contenía se conserva en {{path}}',
  },
  planRefusal: {
    blindModel:
      'El modelo «{{modelId}}» no admite imágenes, pero la tarea «{{title}}» tiene algunas: {{files}}. Elige otro modelo o quita las imágenes.',
    nothingReady: 'Ninguna tarea está lista. Lo que queda está bloqueado o espera a otra tarea.',
    planning: 'El agente solo está planificando. Deja que termine antes el modo de plan.',
    unknownModel:
      'No se sabe si el modelo «{{modelId}}» admite imágenes, pero la tarea «{{title}}» tiene algunas: {{files}}. Elige otro modelo o indica en los ajustes del modelo que las admite.',
    working: 'El agente ya está trabajando.',
  },
  blockedTask: {
    noVerdict: 'El agente no dijo si ha terminado su trabajo:',
    rounds: 'La revisión ha pedido cambios {{limit}} veces. Los últimos:',
    copyGone: 'La copia con el trabajo de esta tarea ya no existe:',
    oldGit: 'El trabajo espera a git 2.39 o posterior, que lo lleva a tu rama.',
    stopped: 'Has detenido al agente.',
    changed: 'La tarea cambió mientras un agente trabajaba en ella. Reábrela para que se haga como está ahora.',
    path: 'La tarea ha de cambiar «{{path}}», que no es una ruta de la carpeta.',
    pinned: 'Has fijado tú el estado de esta tarea, así que los agentes no lo cambian.',
    noAgent: 'Ninguno de los agentes elegidos para esta tarea puede hacerla:',
    unknownAgent: 'No hay ningún perfil de agente «{{agent}}».',
    noModel: 'El modelo del agente «{{agent}}» no está disponible.',
    unknownModel: 'El modelo «{{model}}» no está disponible.',
    noPrice: 'No se puede elegir el agente más barato: nadie sabe cuánto cuesta el modelo de «{{agent}}».',
    noSpeed: 'Aún no se sabe qué agente es el más rápido. Apaga RaridAzevu hasta que cada uno haya trabajado una vez.',
  },
  ultraRefusal: {
    onlyReviews: 'Esta sesión solo revisa. No da tareas a otros agentes.',
    ultradeskFirst: 'Activa primero Ultradesk.',
    sharedPlan: 'Los agentes de «{{title}}» ya trabajan en este plan. Páusalo allí primero.',
  },
}

/**
 * The keys are the language codes. A further language needs an object of the same type as the
 * Spanish one and a place here.
 */
export default { en, es }

/**
 * An interface can extend a named type but not a typeof expression, so the shape gets a name
 * first.
 */
type PlanTexts = typeof en
/**
 * Adds these groups to the interface that the i18n module declares, without a change there. The
 * path has to lead to that very module, or the groups would not be merged into it. The groups land
 * at the top level beside those of others, so a name such as planFailure should be used by one
 * area only: two different shapes under one name do not compile. The types follow the English
 * object by themselves when an entry is added.
 */
declare module '../../i18n/index.ts' {
  interface Texts extends PlanTexts {}
}
