/** The services that are offered without any configuration. */
import { type ConnectedServiceId, connectedServiceIds, connectedServices } from '@assistant/domain/mcp'
import { type McpEntry, readMcpEntry } from './entries.ts'

/**
 * The two ids whose entries are written out by hand, and those of the services that take a key.
 * `satisfies` below holds the keys of `askedAs` to this type, while its declared type still allows
 * looking up any string.
 */
export type CatalogId = 'linear' | 'notion' | ConnectedServiceId

/**
 * `keyLabel` and `steps` are filled by `keyService` and absent from the OAuth entries.
 */
interface CatalogService {
  id: CatalogId
  name: string
  description: string
  category: string
  kind: 'mcp'
  authentication: 'oauth' | 'key'
  url: string
  helpUrl: string
  keyLabel?: string
  steps?: readonly string[]
}

/** What people ask for who mean the service, beside its name and description. */
export const askedAs: Readonly<Partial<Record<string, readonly string[]>>> = {
  amap: ['地图', '导航', '路线', '堵车', '附近'],
  tencent_docs: ['在线文档', '在线表格'],
  didi: ['滴滴', '打车', '叫车', '网约车', '专车', '快车'],
  luckin: ['瑞幸', '咖啡', '拿铁', '美式', 'coffee'],
  mcdonalds: ['麦当劳', '汉堡', '薯条', '点餐', '外卖', 'mcdonald'],
} satisfies Partial<Record<CatalogId, string[]>>

/**
 * The key services follow in the order of `connectedServiceIds`, so one that is added there
 * appears here without a change.
 */
export const connectionCatalog: readonly CatalogService[] = [
  {
    id: 'linear',
    name: 'Linear',
    description: '查看任务、创建工单和修改状态',
    category: '任务和项目',
    kind: 'mcp',
    authentication: 'oauth',
    url: 'https://mcp.linear.app/mcp',
    helpUrl: 'https://linear.app/docs/mcp',
  },
  {
    id: 'notion',
    name: 'Notion',
    description: '搜索、读取和编辑页面',
    category: '文档和笔记',
    kind: 'mcp',
    authentication: 'oauth',
    url: 'https://mcp.notion.com/mcp',
    helpUrl: 'https://developers.notion.com/docs/common-mcp-clients',
  },
  ...connectedServiceIds.map(keyService),
]

function keyService(id: ConnectedServiceId): CatalogService {
  const { name, description, url, link, keyLabel, steps } = connectedServices[id]
  const category = id === 'tencent_docs' ? '文档和笔记' : '地图和出行'
  return { id, name, description, category, kind: 'mcp', authentication: 'key', url, helpUrl: link, keyLabel, steps }
}

/** The entry that sends this key the way the service wants it. The key is still in the clear. */
export function keyEntry(provider: ConnectedServiceId, key: string): McpEntry {
  const { name: displayName, url, credential } = connectedServices[provider]
  // For the key `a&b`, `query` gives `?key=a%26b`, encoded so that the `&` can't start another
  // parameter. `bearer` gives `Bearer a&b`, and any other value sends the key bare.
  const access =
    credential === 'query'
      ? { url: `${url}?${new URLSearchParams({ key })}` }
      : { url, headers: { Authorization: credential === 'bearer' ? `Bearer ${key}` : key } }
  // Reading it registers the key with the log's redaction before anything is checked. The label
  // goes in as `displayName` because a member called `name` is dropped there.
  return readMcpEntry(provider, { ...access, displayName, provider })
}
