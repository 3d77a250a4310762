/*
 * Builds a fixed list of catalogue entries from a name, a size and a description, and marks each
 * as `curated`. The sizes are texts for people, such as "~14 GB", not numbers to reckon with. The
 * test of the catalogue expects 17 entries in a new one, so whoever adds or removes a model here
 * has to change that number as well.
 */
import type { OllamaCatalogEntry } from '@loomdesk/ipc/areas/ollama'

/**
 * `as const` keeps `source` the literal `'curated'`, and `satisfies` checks the entry against the
 * catalogue's type without widening it.
 */
const curated = (name: string, sizeLabel: string, description: string) =>
  ({ name, source: 'curated', description, sizeLabel }) as const satisfies OllamaCatalogEntry

/** The models with which everybody's catalogue begins. All of them call tools, which agents cannot do without. */
export const CURATED_MODELS: readonly OllamaCatalogEntry[] = [
  curated('gpt-oss:20b', '~14 GB', 'Reasons and calls tools well for its size.'),
  curated('gpt-oss:120b', '~65 GB', 'The large one, for workstations.'),
  curated('qwen3:4b', '~2.5 GB', 'Runs on most laptops.'),
  curated('qwen3:8b', '~5.2 GB', 'A good start with 8 GB of video memory.'),
  curated('qwen3:14b', '~9.3 GB', 'More careful, with 12 GB of video memory.'),
  curated('qwen3:32b', '~20 GB', 'The largest of its family that fits on one card.'),
  curated('qwen3-coder:30b', '~19 GB', 'Made for agents that write code. Fast for its size.'),
  curated('devstral-small-2:24b', '~15 GB', 'Made for agents that work in whole projects.'),
  curated('gemma4:e2b', '~7.2 GB', 'Small, and sees pictures.'),
  curated('gemma4:e4b', '~9.6 GB', 'Sees pictures, for laptops.'),
  curated('gemma4:26b', '~18 GB', 'Sees pictures, and answers fast for its size.'),
  curated('gemma4:31b', '~20 GB', 'Sees pictures. The most careful of its family.'),
  curated('ministral-3:3b', '~3 GB', 'Very small, and sees pictures.'),
  curated('ministral-3:8b', '~6 GB', 'Small, and sees pictures.'),
  curated('ministral-3:14b', '~9.1 GB', 'Sees pictures, with 12 GB of video memory.'),
  curated('glm-4.7-flash:latest', '~19 GB', 'Writes code and reasons, with 24 GB of video memory.'),
  curated('llama3.1:8b', '~4.9 GB', 'Widely used, and well known to other tools.'),
]
