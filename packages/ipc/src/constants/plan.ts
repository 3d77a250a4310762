/** What a person sets belongs to them until they release it: agents then no longer change it. In the order in which it is shown. */
export const PINNABLE_FIELDS = [
  'title',
  'note',
  'type',
  'status',
  'doneWhen',
  'agent',
  'model',
  'effort',
  'dependsOn',
  'attachments',
] as const
