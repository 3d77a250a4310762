/*
 * Offers `startReview` as a slash command that takes text behind it.
 */
import { contribute } from '../../contributions/index.ts'
import { startReview } from './startReview.ts'

contribute('reviews', {
  slashCommands: {
    doverovoder: { description: 'composer.commands.review', takesText: true, run: startReview },
  },
})
