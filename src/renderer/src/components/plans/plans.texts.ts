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
  ultraRefusal: {
    onlyReviews: 'This session only reviews. It gives no tasks to other agents.',
    ultradeskFirst: 'Switch on Ultradesk first.',
  },
}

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
  ultraRefusal: {
    onlyReviews: 'Esta sesión solo revisa. No da tareas a otros agentes.',
    ultradeskFirst: 'Activa primero Ultradesk.',
  },
}

export default { en, es }

type PlanTexts = typeof en
declare module '../../i18n/index.ts' {
  interface Texts extends PlanTexts {}
}
