/*
 * Expands a table of services into provider specs that differ only in id, name, address, key
 * variable and, for a few, metadata. The id does double duty: it names the spec and is looked up
 * in the set of Claude routers. The specs name no protocol, client, default model or source of
 * models, so readers must derive them. Passed through the functions of `builtinProviders.ts`, this
 * family yields "openai-chat" and "openai-compatible", the models are looked up in the generated
 * table by the service's id, and the first model found becomes the default.
 */
import { createClaudeRouterMetadata } from '../reasoning/index.ts'
import type { ProviderSpec } from './providerSpec.ts'

/** Services that speak the chat interface of OpenAI and want nothing but a key: id, name, address and key variable. */
const SERVICES: readonly (readonly [id: string, name: string, baseUrl: string, keyVariable: string])[] = [
  ['xai', 'xAI', 'https://api.x.ai/v1', 'XAI_API_KEY'],
  ['moonshotai', 'Moonshot AI', 'https://api.moonshot.ai/v1', 'MOONSHOT_API_KEY'],
  ['moonshotai-cn', 'Moonshot AI (China)', 'https://api.moonshot.cn/v1', 'MOONSHOT_API_KEY'],
  ['minimax', 'MiniMax', 'https://api.minimax.io/v1', 'MINIMAX_API_KEY'],
  ['alibaba', 'Alibaba Cloud', 'https://dashscope-intl.aliyuncs.com/compatible-mode/v1', 'DASHSCOPE_API_KEY'],
  ['alibaba-cn', 'Alibaba Cloud (China)', 'https://dashscope.aliyuncs.com/compatible-mode/v1', 'DASHSCOPE_API_KEY'],
  ['zhipuai', 'Zhipu AI', 'https://open.bigmodel.cn/api/paas/v4', 'ZHIPU_API_KEY'],
  ['llama', 'Llama API', 'https://api.llama.com/compat/v1', 'LLAMA_API_KEY'],
  ['cohere', 'Cohere', 'https://api.cohere.ai/compatibility/v1', 'COHERE_API_KEY'],
  ['inception', 'Inception', 'https://api.inceptionlabs.ai/v1', 'INCEPTION_API_KEY'],
  ['upstage', 'Upstage', 'https://api.upstage.ai/v1', 'UPSTAGE_API_KEY'],
  ['v0', 'v0', 'https://api.v0.dev/v1', 'V0_API_KEY'],
  ['nousResearch', 'Nous Research', 'https://inference-api.nousresearch.com/v1', 'NOUS_API_KEY'],

  ['groq', 'Groq', 'https://api.groq.com/openai/v1', 'GROQ_API_KEY'],
  ['cerebras', 'Cerebras', 'https://api.cerebras.ai/v1', 'CEREBRAS_API_KEY'],
  ['sambanova', 'SambaNova', 'https://api.sambanova.ai/v1', 'SAMBANOVA_API_KEY'],
  ['togetherai', 'Together AI', 'https://api.together.xyz/v1', 'TOGETHER_API_KEY'],
  ['fireworks-ai', 'Fireworks AI', 'https://api.fireworks.ai/inference/v1', 'FIREWORKS_API_KEY'],
  ['deepinfra', 'Deep Infra', 'https://api.deepinfra.com/v1/openai', 'DEEPINFRA_API_KEY'],
  ['baseten', 'Baseten', 'https://inference.baseten.co/v1', 'BASETEN_API_KEY'],
  ['nvidia', 'NVIDIA', 'https://integrate.api.nvidia.com/v1', 'NVIDIA_API_KEY'],
  ['chutes', 'Chutes', 'https://llm.chutes.ai/v1', 'CHUTES_API_KEY'],
  ['inference', 'Inference.net', 'https://inference.net/v1', 'INFERENCE_API_KEY'],
  ['novita-ai', 'Novita AI', 'https://api.novita.ai/v3/openai', 'NOVITA_API_KEY'],
  ['avian', 'Avian', 'https://api.avian.io/v1', 'AVIAN_API_KEY'],
  ['submodel', 'submodel', 'https://llm.submodel.ai/v1', 'SUBMODEL_INSTAGEN_ACCESS_KEY'],
  ['synthetic', 'Synthetic', 'https://api.synthetic.new/v1', 'SYNTHETIC_API_KEY'],
  ['venice', 'Venice AI', 'https://api.venice.ai/api/v1', 'VENICE_API_KEY'],
  ['wandb', 'Weights & Biases', 'https://api.inference.wandb.ai/v1', 'WANDB_API_KEY'],
  ['modelscope', 'ModelScope', 'https://api-inference.modelscope.cn/v1', 'MODELSCOPE_API_KEY'],
  ['ovhcloud', 'OVHcloud', 'https://oai.endpoints.kepler.ai.cloud.ovh.net/v1', 'OVHCLOUD_API_KEY'],

  ['huggingface', 'Hugging Face', 'https://router.huggingface.co/v1', 'HF_TOKEN'],
  ['github-models', 'GitHub Models', 'https://models.github.ai/inference', 'GITHUB_TOKEN'],
  ['vercel-ai-gateway', 'Vercel AI Gateway', 'https://ai-gateway.vercel.sh/v1', 'AI_GATEWAY_API_KEY'],
  ['requesty', 'Requesty', 'https://router.requesty.ai/v1', 'REQUESTY_API_KEY'],
  ['fastrouter', 'FastRouter', 'https://go.fastrouter.ai/api/v1', 'FASTROUTER_API_KEY'],
  ['opencode-zen', 'OpenCode Zen', 'https://opencode.ai/zen/v1', 'OPENCODE_API_KEY'],
]

/** The services that pass on the cache marks of Claude models, see `createClaudeRouterMetadata`. */
const CLAUDE_ROUTERS = new Set(['vercel-ai-gateway', 'requesty', 'fastrouter'])

/**
 * Runs once at load and keeps the order of the table. The row for "groq" becomes a spec with
 * `apiKeyEnv: ['GROQ_API_KEY']` and undefined metadata, while "requesty" is in the set and gets a
 * metadata object from a call of its own. Ids in the set must match the table exactly, including
 * case, or the service silently goes without metadata. Columns are read by position and all are
 * strings, so the compiler does not notice two that are swapped. Rows may share a key variable, as
 * both Moonshot entries do, but ids should stay unique, since a map keyed by id keeps only the
 * last.
 */
export const COMPATIBLE_SERVICES: readonly ProviderSpec[] = SERVICES.map(([id, name, baseUrl, keyVariable]) => ({
  id,
  name,
  family: 'openai-compatible',
  capabilities: ['reasoning', 'tools'],
  apiKeyEnv: [keyVariable],
  defaults: { baseUrl },
  metadata: CLAUDE_ROUTERS.has(id) ? createClaudeRouterMetadata() : undefined,
}))
