interface SampleModelInfo {
  id: string
  name: string
  description: string
  efforts: string[]
  fast: boolean
}

const MODELS: SampleModelInfo[] = [
  {
    id: 'sample',
    name: '샘플 모델',
    description: '정해진 이야기를 들려줘요',
    efforts: ['low', 'medium', 'high'],
    fast: true,
  },
  { id: 'sample-mini', name: '작은 샘플 모델', description: '짧은 이야기를 들려줘요', efforts: ['high'], fast: false },
]

/** The catalogue in which Codex looks up what a model can do. Models that it doesn't find there get no settings. */
export const codexModelCatalog = () => ({
  models: MODELS.map(({ id, name, description, efforts, fast }, index) => ({
    slug: id,
    display_name: name,
    description,
    priority: index + 1,
    visibility: 'list',
    supported_in_api: true,
    default_reasoning_level: efforts.includes('medium') ? 'medium' : efforts[0],
    supported_reasoning_levels: efforts.map((effort) => ({ effort, description: effort })),
    service_tiers: fast ? [{ id: 'priority', name: 'Fast', description: '' }] : [],
    base_instructions: 'You are the sample model.',
    context_window: 272_000,
    truncation_policy: { mode: 'tokens', limit: 10_000 },
    input_modalities: ['text', 'image'],
    support_verbosity: false,
    // What decides on the tools: as Codex's own catalogue has it for its default model (`codex debug models`).
    tool_mode: 'code_mode_only',
    use_responses_lite: true,
    supports_search_tool: true,
    shell_type: 'unified_exec',
    apply_patch_tool_type: 'freeform',
    web_search_tool_type: 'text_and_image',
    supports_image_detail_original: true,
    multi_agent_version: 'v2',
    experimental_supported_tools: [
      'request_user_input_async',
      'send_message_to_user_async',
      'clock',
      'literature_search_query',
      'multi_agent_v2_in_code_mode',
    ],
  })),
})
