/*
 * Supplies the Chinese and English wording of the downloads page. Importing the module is enough:
 * the addTexts call runs as a side effect and registers both objects under their language codes.
 * The module declaration at the end feeds the shape of the English object to the type of the text
 * keys, so the wording and the key checks come from the same source.
 */
import { addTexts } from '@/i18n/texts'

/**
 * The keys under group are the ReleaseCategory values of downloads.ts, so a new category needs a
 * label here and in en. 'other' has none because groupReleaseAssets leaves such files out.
 */
const zhCN = {
  download: {
    title: '下载客户端',
    subtitle: '在桌面、手机、NAS 多端使用索纳笔记。',
    subtitleMirrors: '在桌面、手机、NAS 多端使用索纳笔记。国内用户建议切换「加速下载」。',
    latestVersion: '最新版本',
    releasePage: '发布页',
    refresh: '刷新',
    btnDownload: '下载',
    btnAccelerated: '加速下载',
    direct: '发布页直连',
    proxyTip:
      '海外用户可直接从发布页下载；国内访问较慢时请切换「加速下载」。代理为公共社区服务，可用性会变化，不通时请换一个。',
    mirrorSmallOnly: '（仅小文件 ≤95MB）',
    mirrorFallback: '镜像未收录此文件，将从发布页下载',
    mirrorFallbackHint: '镜像单文件上限 100 MB，此文件未同步',
    unavailable: '无法获取最新版本信息',
    noAssets: '此版本没有可识别的客户端安装包，请到发布页查看。',
    openReleasePage: '打开发布页手动选择',
    dockerTitle: 'Docker 一键部署',
    dockerDesc: '在自己的服务器或 NAS 上跑一个最简洁的实例。启动后访问 http://<服务器 IP>:3001 完成首次配置。',
    dockerCnTip: '提示：国内拉取 Docker Hub 慢可改用阿里云容器镜像代理（自行替换 image 前缀）。',
    copy: '复制',
    copied: '已复制',
    reason: {
      timeout: '发布服务器没有及时响应',
      unreachable: '无法连接到发布服务器',
      unreadable: '发布服务器的回答无法识别',
    },
    group: {
      'win-setup': 'Windows 安装版',
      'win-portable': 'Windows 便携版（免安装）',
      mac: 'macOS',
      'linux-app': 'Linux · AppImage',
      'linux-deb': 'Linux · Debian / Ubuntu (.deb)',
      'linux-rpm': 'Linux · RHEL / Fedora (.rpm)',
      android: 'Android APK',
      fpk: '飞牛 NAS (.fpk)',
      upk: '绿联 NAS (.upk)',
      clipper: '浏览器扩展（剪藏）',
    },
  },
}

/**
 * The size limits in the mirror texts are wording only. findMirror decides by file ending, so
 * changing a number here does not change which files use a mirror.
 */
const en = {
  download: {
    title: 'Downloads',
    subtitle: 'Get Sorna Note on desktop, mobile and NAS.',
    subtitleMirrors:
      'Get Sorna Note on desktop, mobile and NAS. Mainland China users can switch to a mirror for faster downloads.',
    latestVersion: 'Latest version',
    releasePage: 'Release page',
    refresh: 'Refresh',
    btnDownload: 'Download',
    btnAccelerated: 'Mirror',
    direct: 'Direct',
    proxyTip:
      'Outside China, download directly. Where that is slow, switch to a mirror. The proxies are public community services that come and go: if one fails, try the next.',
    mirrorSmallOnly: ' (small files up to 95 MB)',
    mirrorFallback: 'Not on this mirror: downloads directly',
    mirrorFallbackHint: 'The mirror takes files of up to 100 MB, and does not have this one',
    unavailable: 'Failed to fetch the latest release',
    noAssets: 'This release has no client package that we recognise. See the release page.',
    openReleasePage: 'Choose a file on the release page',
    dockerTitle: 'Docker one-liner',
    dockerDesc:
      'Run a minimal self-hosted instance on your own server or NAS. After it starts, open http://<server-ip>:3001 to finish setup.',
    dockerCnTip: 'Tip: if Docker Hub is slow in your region, replace the image prefix with a regional mirror.',
    copy: 'Copy',
    copied: 'Copied',
    reason: {
      timeout: 'The release server took too long to answer',
      unreachable: 'The release server could not be reached',
      unreadable: 'The answer of the release server could not be read',
    },
    group: {
      'win-setup': 'Windows Installer',
      'win-portable': 'Windows Portable',
      mac: 'macOS',
      'linux-app': 'Linux · AppImage',
      'linux-deb': 'Linux · Debian / Ubuntu (.deb)',
      'linux-rpm': 'Linux · RHEL / Fedora (.rpm)',
      android: 'Android APK',
      fpk: 'fnOS NAS (.fpk)',
      upk: 'UGREEN NAS (.upk)',
      clipper: 'Browser Clipper',
    },
  },
}

addTexts({ 'zh-CN': zhCN, en })

/**
 * Merges with the interface of the keys module. Only en is used for the type, so a key missing
 * from zhCN does not show up through this declaration.
 */
declare module '@/i18n/keys' {
  interface TextSources {
    downloads: typeof en
  }
}
