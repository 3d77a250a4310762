const en = {
  plan: {
    status: {
      pending: 'Pending',
      in_progress: 'In progress',
      done: 'Done',
      blocked: 'Blocked',
      dropped: 'Dropped',
    },
  },
  planPieces: {
    agentAuto: 'Automatic',
    agentChosen: 'Chosen for this task',
    agentPinned: 'Pinned to this task',
    costLocal: 'Local',
    costLocalHint: 'Ran on a local model, which costs nothing',
  },
  leaving: {
    title: 'Leave without saving?',
    hint: 'What you have changed here is lost.',
    confirm: 'Leave',
  },
}

const es: typeof en = {
  plan: {
    status: {
      pending: 'Pendiente',
      in_progress: 'En curso',
      done: 'Hecha',
      blocked: 'Bloqueada',
      dropped: 'Descartada',
    },
  },
  planPieces: {
    agentAuto: 'Automático',
    agentChosen: 'Elegido para esta tarea',
    agentPinned: 'Fijado a esta tarea',
    costLocal: 'Local',
    costLocalHint: 'Se ejecutó en un modelo local, que no cuesta nada',
  },
  leaving: {
    title: '¿Salir sin guardar?',
    hint: 'Se pierde lo que has cambiado aquí.',
    confirm: 'Salir',
  },
}

export default { en, es }

type UiTexts = typeof en
declare module '../../i18n/index.ts' {
  interface Texts extends UiTexts {}
}
