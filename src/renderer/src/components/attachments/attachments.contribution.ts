/*
 * Registers how use of the tool named exactly `read_attachment` is presented: an icon and keys of
 * texts defined in attachments.texts.ts.
 */
import { Paperclip } from 'lucide-react'
import { contribute } from '../../contributions/index.ts'

contribute('attachments', {
  tools: {
    attachment: {
      names: /^read_attachment$/,
      icon: Paperclip,
      action: 'attachments.actionRead',
      question: 'attachments.questionRead',
      done: 'attachments.read',
    },
  },
})
