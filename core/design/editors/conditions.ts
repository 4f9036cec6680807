/*
 * Turns the text of a condition into a tree of comparisons and groups, lets that tree be edited,
 * and derives the text again. A `ConditionSet` decodes the text with the parser it was given and
 * hands the node to a `ConditionSetElement`, which builds the components from the outside in. Text
 * flows back through computed values: a group collects the nodes of its children, the root passes
 * on the result, and the set encodes it. Children know their parent and their sequence number, and
 * both are assigned on adoption. Edits are checked by `validate`, which can refuse them, except
 * while a stored expression is being loaded.
 */
import { action, computed, observable, observableRef } from 'mobx';
import { new_uuid } from '../../expr/common/uuid';
import { expression_parsers } from '../../expr/parsers';
import type { Screen } from '../../screens/screen/screen';
import { type DesignedScreen, main_of } from '../edited-screen';
import { Condition, type Errors } from './condition';
import {
  type Comparison,
  type ConditionNode,
  type ExpressionParser,
  type Group,
  is_comparison,
  is_group,
  type Option,
} from './expression-parser';

type GroupKind = 'And' | 'Or';
type Component = Condition | ConditionGroup;

const too_few = 'A group should have at least two conditions or groups';

/**
 * Compared exactly, after trimming. These texts mean "no condition" and never reach the decoder.
 */
const empty_texts = ['', '[]', '{}', 'null', 'False', 'None'];

/** The expression of a component; null if it is incomplete. */
const node_of = (component: Component): unknown => component.expr || component.partial_expr;

/**
 * A condition as a tree that the user edits. `updated_expression` is the text of its complete parts. Incomplete
 * comparisons stay in the tree only.
 */
export class ConditionSet {
  readonly screen: Screen;
  readonly expression: string;
  readonly expression_parser: ExpressionParser;
  readonly decoder: InstanceType<ExpressionParser['Decoder']>;
  readonly encoder: InstanceType<ExpressionParser['Encoder']>;
  @observableRef accessor root_component: ConditionSetElement;
  /** True if the latest text could not be read. The tree keeps the condition before it. */
  @observable accessor decode_failed = false;

  constructor(
    screen: DesignedScreen,
    expression = '',
    parser: 'pyson' | 'domain' = 'pyson',
    readonly expression_type = 'pyson',
  ) {
    this.screen = main_of(screen);
    // The default parameter covers undefined only; this also turns null into an empty text.
    this.expression = expression ?? '';
    this.expression_parser = expression_parsers[parser];
    this.decoder = new this.expression_parser.Decoder({}, true);
    this.encoder = new this.expression_parser.Encoder();
    // An empty root has to exist before decoding, because `decode_conditions` leaves the root
    // alone when the text can't be read.
    this.root_component = new ConditionSetElement(this);
    this.decode_conditions();
  }
  @action decode_conditions(text: string = this.expression) {
    const written = String(text).trim();
    // Null and undefined differ here: null is an empty condition and gives a new empty root,
    // undefined is a failed read and keeps the present tree.
    const node = empty_texts.includes(written) ? null : this.read(written);
    this.decode_failed = node === undefined;
    if (node !== undefined) this.set_root_component(new ConditionSetElement(this, node));
  }
  private read(text: string): ConditionNode | undefined {
    try {
      const node = this.decoder.decode(text);
      // The root must be a comparison or a group, so a text that decodes to anything else counts
      // as unreadable too.
      return is_comparison(node) || is_group(node) ? node : undefined;
    } catch {
      return undefined;
    }
  }
  /** Whether the text of this expression can be opened in the editor again. */
  is_readable(node: ConditionNode): boolean {
    return this.read(this.encoder.encode(node)) !== undefined;
  }
  @action set_root_component(element: ConditionSetElement) {
    this.root_component = element;
  }
  @computed get root_statement(): unknown {
    return this.root_component.expr;
  }
  /** Finds `former` by identity, so it must be a node of this tree, not a copy. */
  replace_statement(former: ConditionNode | '' | null, node: ConditionNode | null) {
    if (!former) return;
    const changed = this.expression_parser.replace_in_structure(this.root_statement, former, node);
    // The whole tree is rebuilt from text. Components held from before no longer belong to it, and
    // incomplete comparisons are lost, since the text leaves them out. If nothing remains, `{}` is
    // encoded.
    this.decode_conditions(this.encoder.encode(changed ?? {}));
  }
  remove_from_structure(node: ConditionNode | '' | null) {
    this.replace_statement(node, null);
  }
  @computed get allow_add(): boolean {
    // With a group at the root, the add methods of the root element do nothing; parts are then
    // added through the group itself.
    return !(this.root_component.root_component instanceof ConditionGroup);
  }
  @computed get updated_expression(): string {
    // The text can't be read and nothing was added to it, so return it unchanged.
    if (this.decode_failed && !this.root_component.root_component) return this.expression;
    // Also reached after a failed read if the tree has content: a set holding state = "done" that
    // is then given a broken text still returns state = "done".
    return this.encoder.encode(this.root_statement);
  }
}

/** The root of the tree: empty, one comparison, or a group. */
export class ConditionSetElement {
  @observableRef accessor root_component: Component | null = null;

  constructor(
    readonly condition_set: ConditionSet,
    readonly expression: ConditionNode | '' | null = '',
  ) {
    if (expression) this.init_from_expression(expression);
  }
  get screen(): Screen {
    return this.condition_set.screen;
  }
  get _type(): Component['_type'] | null {
    return this.root_component?._type ?? null;
  }
  @computed get expr(): unknown {
    // `??` and not `||`, because the only part left in a group can be a plain false, which must be
    // written as "false" and not as an empty condition.
    return (this.root_component && node_of(this.root_component)) ?? {};
  }
  init_from_expression(node: ConditionNode) {
    const { condition_set } = this;
    if (is_comparison(node)) this.set_root_component(new Condition({ expr: node, condition_set }));
    if (!is_group(node)) return;
    const group = new ConditionGroup({ condition_set });
    group.init_from_expression(node);
    this.set_root_component(group);
  }
  @action set_root_component(component: Component | null) {
    // A component that moves up from a group must lose its old parent, or a group's `remove` would
    // still turn to that parent instead of clearing the root.
    component?.set_parent(null);
    this.root_component = component;
  }
  /** Makes a group the root, with the given comparisons and groups in it. */
  add_base_group({
    conditions = [],
    groups = [],
  }: {
    conditions?: Condition[];
    groups?: ConditionGroup[];
  } = {}) {
    const group = new ConditionGroup({ condition_set: this.condition_set, conditions, groups });
    this.set_root_component(group);
    return group;
  }
  add_condition() {
    const { root_component: root, condition_set } = this;
    if (!root) return this.set_root_component(new Condition({ condition_set }));
    // A single comparison is first wrapped in a group, and only if it is valid. The new group
    // counts 1 + 1 = 2, so its own check lets the blank comparison in.
    if (root instanceof Condition && root.validate())
      this.add_base_group({ conditions: [root] }).add_condition();
  }
  add_group() {
    const { root_component: root } = this;
    // The checks are off because a base group with no part or one part would fail the minimum of
    // two and refuse the new group.
    if (!root) this.add_base_group().add_group(false, false, false);
    else if (root instanceof Condition && root.validate())
      this.add_base_group({ conditions: [root] }).add_group(false, false, false);
  }
}

interface GroupOptions {
  title?: string;
  condition_set: ConditionSet;
  conditions?: Condition[];
  groups?: ConditionGroup[];
  /**
   * Sets the upward link only. The parent lists the group once it adopts it.
   */
  parent?: ConditionGroup | null;
}

/** Comparisons and groups joined by "And" or "Or". */
export class ConditionGroup {
  readonly _type = 'condition_group';
  readonly key = new_uuid();
  readonly title: string;
  readonly condition_set: ConditionSet;
  sequence = 0;
  @observableRef accessor parent: ConditionGroup | null;
  @observableRef accessor conditions: readonly Condition[] = [];
  @observableRef accessor groups: readonly ConditionGroup[] = [];
  @observable accessor current_operator: GroupKind = 'And';
  @observableRef accessor _errors: Errors = {};
  /**
   * Only goes up, so the number of a removed child is not given out again and new parts come last.
   */
  private next_child_sequence = 0;
  /** Parts that can't be edited, such as a plain "true". They keep their place in the expression. */
  private readonly others: { sequence: number; node: unknown }[] = [];

  constructor({ title = '', condition_set, conditions = [], groups = [], parent = null }: GroupOptions) {
    this.title = title;
    this.condition_set = condition_set;
    this.parent = parent;
    for (const child of [...conditions, ...groups]) this.adopt(child);
  }
  get screen(): Screen {
    return this.condition_set.screen;
  }
  private get parser(): ExpressionParser {
    return this.condition_set.expression_parser;
  }
  get root_group(): boolean {
    return !this.parent;
  }
  @action set_parent(parent: ConditionGroup | null) {
    this.parent = parent;
  }
  @action set_errors(errors: Errors) {
    this._errors = errors;
  }
  @action set_current_operator(operator: GroupKind) {
    this.current_operator = operator;
  }
  get_next_child_sequence(): number {
    return ++this.next_child_sequence;
  }

  // The expression

  @computed private get nodes(): unknown[] {
    // The three lists are stored apart, so the written order is restored from the sequence
    // numbers. For "a, true, b" the comparisons have 1 and 3, and the plain true has 2.
    const parts = [
      ...this.others,
      ...[...this.conditions, ...this.groups].map(child => ({
        sequence: child.sequence,
        node: node_of(child),
      })),
    ];
    // Only null is dropped, which marks an incomplete part. A plain false is a real part and
    // stays.
    return parts
      .sort((a, b) => a.sequence - b.sequence)
      .map(({ node }) => node)
      .filter(node => node !== null);
  }
  /** Cached even while nothing observes it: `replace_statement` finds the node by identity. */
  @computed({ keepAlive: true }) get expr(): Group | '' {
    const { nodes } = this;
    // The empty text makes `node_of` fall through to `partial_expr`: with one complete and one
    // blank comparison, the group is written as the complete one alone.
    return nodes.length > 1 ? this.parser.create_default_group(this.current_operator, nodes) : '';
  }
  /** The only complete part of a group. An "And" or "Or" needs two. */
  @computed get partial_expr(): unknown {
    return this.nodes.length === 1 ? this.nodes[0] : null;
  }
  get live_expression() {
    const node = node_of(this);
    return is_group(node) || is_comparison(node) ? node.pyson() : {};
  }
  get operator(): unknown {
    // With a single complete part this is the class of that part, not "And" or "Or"; without one
    // it is undefined.
    return this.live_expression.__class__;
  }
  get operator_option(): Option {
    return { value: this.current_operator, label: this.current_operator };
  }
  get operator_options(): Option[] {
    return this.parser.group_operators_options;
  }

  // Edits

  init_from_expression(node: Group) {
    this.set_current_operator(node.pyson().__class__ === 'Or' ? 'Or' : 'And');
    for (const child of node.get_childs()) this.add_child(child);
  }
  add_child(node: unknown) {
    // Loading skips the checks. The first child would otherwise be refused, as 0 + 1 is below two.
    if (is_group(node)) this.add_group(false, node, false);
    else if (is_comparison(node)) this.add_condition(false, node, false);
    else this.others.push({ sequence: this.get_next_child_sequence(), node });
  }
  @action private adopt<Child extends Component>(child: Child): Child {
    child.set_parent(this);
    child.sequence = this.get_next_child_sequence();
    // The arrays are replaced, not pushed to, because a reference observable reports only a new
    // assignment. A former parent is not updated here.
    if (child instanceof Condition) this.conditions = [...this.conditions, child];
    else this.groups = [...this.groups, child];
    return child;
  }
  private get count(): number {
    return this.conditions.length + this.groups.length;
  }
  add_condition(
    condition: Condition | false = false,
    node: Comparison | false = false,
    check = true,
  ): Condition | undefined {
    // Counts the part about to be added, so a group with one valid part can grow. Blank or invalid
    // parts already present block it.
    if (check && !this.validate(this.count + 1)) return;
    return this.adopt(
      condition || new Condition({ expr: node || '', condition_set: this.condition_set, parent: this }),
    );
  }
  add_group(
    given: ConditionGroup | false = false,
    node: Group | false = false,
    check = true,
  ): ConditionGroup | undefined {
    // Unlike `add_condition`, this doesn't count the new part: the group must already have two
    // valid ones.
    if (check && !this.validate()) return;
    const group = given || new ConditionGroup({ condition_set: this.condition_set, parent: this });
    // A new group without a node starts with two blank comparisons to meet the minimum; a given
    // group keeps its content.
    if (node) group.init_from_expression(node);
    else if (!given) for (let blank = 0; blank < 2; blank++) group.add_condition(false, false, false);
    return this.adopt(group);
  }
  replace_expression(operator: GroupKind) {
    this.set_current_operator(operator);
  }
  replace_statement(former: ConditionNode | '' | null, node: ConditionNode | null) {
    this.condition_set.replace_statement(former, node);
  }
  /** An inner group refuses to shrink below two parts. The outermost group gives way to its last part. */
  @action remove_child(child: Component) {
    // Removing an incomplete child skips the check, since it adds nothing to the expression. With
    // two parts, removing a complete one gives 2 - 1 = 1 and is refused.
    if (this.parent && node_of(child) !== null && !this.validate(this.count - 1)) return;
    this.conditions = this.conditions.filter(each => each !== child);
    this.groups = this.groups.filter(each => each !== child);
    // A group with one part or none is dissolved below, unless it holds parts that can't be
    // edited, which would be lost with it.
    if (this.others.length || this.count > 1) return;
    const [rest] = [...this.conditions, ...this.groups];
    const { parent, condition_set } = this;
    if (!parent) condition_set.root_component.set_root_component(rest ?? null);
    else if (rest) parent.put_in_place_of(this, rest);
    else parent.remove_child(this);
  }
  @action private put_in_place_of(group: ConditionGroup, child: Component) {
    this.groups = this.groups.filter(each => each !== group);
    // `adopt` gives the child the last number, so it is overwritten with the number of the group
    // it replaces. `sequence` is not observable; the surrounding action keeps observers from
    // seeing the wrong order in between.
    this.adopt(child).sequence = group.sequence;
  }
  remove() {
    if (this.parent) this.parent.remove_child(this);
    else this.condition_set.root_component.set_root_component(null);
  }
  validate(count?: number): boolean {
    // `count` is the size after a planned edit. A planned 0 falls back to the present count, which
    // is then 1 and still too few.
    const enough = (count || this.count) >= 2;
    const valid = enough && [...this.conditions, ...this.groups].every(child => child.validate());
    // If there are enough parts but one is invalid, the errors of this group stay as they were.
    // `every` stops at the first invalid child, so later ones are not checked in that run.
    if (valid || !enough) this.set_errors(enough ? {} : { error: too_few });
    return valid;
  }
}
