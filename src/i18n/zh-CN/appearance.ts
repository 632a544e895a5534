/**
 * Chinese texts for the choice between the default and macOS skins.
 */
export const appearance = {
  skinTitle: '外观风格',
  skinDesc: '选择整体视觉语言。macOS 风格在 Apple 设备上体验最佳。',
  skinDefault: '默认',
  skinDefaultDesc: '现代简约风格，跨平台一致',
  skinMacos: 'macOS',
  skinMacosDesc: 'Apple 设计语言，毛玻璃与系统蓝',
}
