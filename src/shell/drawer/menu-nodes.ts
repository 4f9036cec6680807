/** The server's menu tree, as far as the drawer uses it. */
export interface MenuCategory {
  type: 'category';
  id: number | string;
  name: string;
  bg_color?: string;
  text_color?: string;
  childs?: MenuNode[];
}

export type MenuNode = number | string | null | MenuCategory | { type?: string; view?: number | string };

export const is_category = (node: MenuNode | undefined): node is MenuCategory =>
  typeof node === 'object' && node !== null && node.type === 'category';

/** A category without entries below it can't be opened, so it is drawn as a heading. */
export function isHeading(node: MenuNode | undefined): boolean {
  return is_category(node) && (node.childs ?? []).every(isHeading);
}

export const view_of = (node: MenuNode): number | string | undefined =>
  typeof node === 'object' ? (node as { view?: number | string } | null)?.view : node;
