const en = {
  plans: {
    actionRead: 'Reading the plan',
    actionUpdate: 'Updating the plan',
    read: 'read the plan',
    updated: 'updated the plan',
    wentOn: 'The agent goes on with the plan',
  },
  planFailure: {
    damaged: 'The file with the plan of this session is damaged. Start the plan anew; what it held is kept in {{path}}',
  },
}

const es: typeof en = {
  plans: {
    actionRead: 'Leyendo el plan',
    actionUpdate: 'Actualizando el plan',
    read: 'leyó el plan',
    updated: 'actualizó el plan',
    wentOn: 'El agente sigue con el plan',
  },
  planFailure: {
    damaged:
      'El archivo con el plan de esta sesión está dañado. Empieza el plan de nuevo; lo que contenía se conserva en {{path}}',
  },
}

export default { en, es }

type PlanTexts = typeof en
declare module '../../i18n/index.ts' {
  interface Texts extends PlanTexts {}
}
