// What the page loads of the contracts when it runs, besides the constants of the areas. From the other modules it takes types
// only, so that none of the schemas is loaded there.

export * from './localizedError.ts'
export * from './sessionModes.ts'
