/** What people choose from to tell their folders and sections apart. They say nothing about states. */
export const SECTION_COLORS = [
  { id: 'grey', value: '#8f8a82', nameKey: 'sidebar.color.grey' },
  { id: 'blue', value: '#5a8ede', nameKey: 'sidebar.color.blue' },
  { id: 'teal', value: '#3d9d9b', nameKey: 'sidebar.color.teal' },
  { id: 'green', value: '#5fa267', nameKey: 'sidebar.color.green' },
  { id: 'yellow', value: '#c9a13b', nameKey: 'sidebar.color.yellow' },
  { id: 'orange', value: '#d98247', nameKey: 'sidebar.color.orange' },
  { id: 'red', value: '#d2635c', nameKey: 'sidebar.color.red' },
  { id: 'pink', value: '#c96f9c', nameKey: 'sidebar.color.pink' },
  { id: 'white', value: '#f4f2ee', nameKey: 'sidebar.color.white' },
] as const

export const DEFAULT_SECTION_COLOR: string = SECTION_COLORS[0].value
