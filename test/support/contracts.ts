/// <reference types="vite/types/importMeta.d.ts" />

import type { ChannelContract } from '@loomdesk/ipc'

type Areas = readonly Readonly<Record<string, object>>[]

// For benchmarks, which run without a bundler. In a variable, since the bundler would follow the import.
const fromSource = './areasFromSource.ts'
const areas: Areas = import.meta.env
  ? Object.values(import.meta.glob<Areas[number]>('../../packages/ipc/src/areas/*.ts', { eager: true }))
  : ((await import(/* @vite-ignore */ fromSource)) as { areas: Areas }).areas

/** The channels of all areas by name. The application learns them from its services, which a test may not have. */
export const contracts: Readonly<Record<string, ChannelContract>> = Object.fromEntries(
  areas
    .flatMap((area) => Object.entries(area))
    .flatMap(([name, exported]) => (name.endsWith('Channels') ? Object.entries(exported) : [])),
)
