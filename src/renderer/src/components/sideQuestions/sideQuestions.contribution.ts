import { MessageCircleQuestionMark, MessageCircleReply } from 'lucide-react'
import { contribute } from '../../contributions/index.ts'
import { answerAside, askAside } from './askAside.ts'

contribute('sideQuestions', {
  sessionCommands: {
    askAside: {
      label: 'aside.command',
      asks: true,
      icon: MessageCircleQuestionMark,
      permission: 'project:launch',
      run: (workbench, { id }) => askAside(workbench, id),
    },
    answerAside: {
      label: 'aside.answerCommand',
      asks: true,
      icon: MessageCircleReply,
      permission: 'project:launch',
      when: (_, { marks }) => marks?.sideQuestion === true,
      run: (workbench, { id }) => answerAside(workbench, id),
    },
  },
})
