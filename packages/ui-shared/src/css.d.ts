/** The build collects what components import into the page's one stylesheet. */
declare module '*.css'
