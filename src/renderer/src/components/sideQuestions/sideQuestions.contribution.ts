/*
 * Registers asking aside and handing back the answer, both as slash commands and as commands of a
 * session, along with the row that draws a `side-question-result`.
 */
import { MessageCircleQuestionMark, MessageCircleReply } from 'lucide-react'
import { contribute } from '../../contributions/index.ts'
import { answerAside, askAside } from './askAside.ts'
import { SideAnswerRow } from './SideAnswerRow.tsx'

contribute('sideQuestions', {
  slashCommands: {
    aside: { description: 'composer.commands.aside', takesText: true, run: askAside },
    answer: { description: 'composer.commands.answer', run: answerAside },
  },
  news: { 'side-question-result': { Row: SideAnswerRow } },
  sessionCommands: {
    askAside: {
      label: 'aside.command',
      asks: true,
      icon: MessageCircleQuestionMark,
      permission: 'project:launch',
      // Without a third argument the question is empty, so the dialog opens at once.
      run: (workbench, { id }) => askAside(workbench, id),
    },
    answerAside: {
      label: 'aside.answerCommand',
      asks: true,
      icon: MessageCircleReply,
      permission: 'project:launch',
      // Strictly true, so a session without marks is not offered this.
      when: (_, { marks }) => marks?.sideQuestion === true,
      run: (workbench, { id }) => answerAside(workbench, id),
    },
  },
})
