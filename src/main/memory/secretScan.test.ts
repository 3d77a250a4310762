import { expect, test } from 'vitest'
import { scanMemorySecrets } from './secretScan.ts'

test.each([
  ['The staging API_KEY = "4f7a9c"', 'credential-assignment'],
  ['Password: letmein', 'credential-assignment'],
  ['Password: hunter2 on staging', 'credential-assignment'],
  ['Start it with password=letmein npm start', 'credential-assignment'],
  ['{"password": "letmein", "user": "ana"}', 'credential-assignment'],
  ['db: postgres://shop:hunter2@db.local/shop', 'credential-assignment'],
  ['-----BEGIN OPENSSH PRIVATE KEY-----', 'private-key'],
  ['Send "Authorization: Bearer 8d1f0c2b7a6e5d4c"', 'bearer-token'],
  [`Push with ghp_${'aB3d'.repeat(9)}`, 'provider-token'],
  ['AKIAIOSFODNN7ABCDEFG', 'provider-token'],
  ...['sk-', 'AIza', 'xai-', 'hf_', 'nvapi-', 'pplx-'].map((start) => [
    `Use ${start}${'aB3d'.repeat(9)}`,
    'provider-token',
  ]),
  [`eyJhbGciOiJIUzI1NiJ9.${'abcd'.repeat(4)}.${'efgh'.repeat(4)}`, 'jwt-like-token'],
])('%j holds a secret', (text, kind) => {
  expect(scanMemorySecrets(text)).toEqual([{ kind, severity: 'blocked' }])
})

test.each([
  'The API key is in the vault, under "staging".',
  'Password: minimum 12 characters',
  'Contraseña: mínimo 12 caracteres',
  'API key: ask Marta for it',
  'Pass hf_hub_download_kwargs to the loader',
  'Set API_KEY=<your key>, or password: $SHOP_PASSWORD',
  'max_tokens: 4000 is too small, and so is a token limit of 8000',
  'Requests carry a bearer token, see https://docs.example.com/auth#bearer',
  'Log in at https://user:<password>@example.com',
])('%j holds none', (text) => {
  expect(scanMemorySecrets(text)).toEqual([])
})
