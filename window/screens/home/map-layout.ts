export interface Box {
  x: number;
  y: number;
  width: number;
  height: number;
}

type Side = 'left' | 'right';

const gap = 12;

/** The first three stand on the right, the next three on the left, the others in turn. */
function connectionMapSide(index: number): Side {
  if (index < 3) return 'right';
  if (index < 6) return 'left';
  return index % 2 === 0 ? 'right' : 'left';
}

/** Where the cards of sources stand around the agent, and the curves between them, for the given width. */
export function layoutConnectionMap<Node extends { id: string; ready: boolean }>(
  nodes: readonly Node[],
  available: number,
) {
  const count = nodes.length;
  const scale = count >= 12 ? 0.8 : count > 8 ? 0.9 : 1;
  const cardHeight = 62 * scale;
  const pitch = cardHeight + gap;
  const width = Math.max(240, available);
  const compact = width < 400 || (count > 3 && width < 600);

  const sides = nodes.map((_, index) => connectionMapSide(index));
  const onSide = (side: Side) => sides.filter((own) => own === side).length;
  const hasLeft = onSide('left') > 0;

  const plainAgent = compact ? width - 32 : hasLeft ? 176 : Math.min(200, (width - 48) / 2);
  const besideAgent = hasLeft ? (width - plainAgent - 64) / 2 : (width - 48) / 2;
  const agentWidth = plainAgent * scale;
  const nodeWidth = (compact ? width - 32 : Math.min(216, besideAgent)) * scale;

  const stacked = count ? 22 + count * pitch - gap : 0;
  const height = compact ? cardHeight + stacked : Math.max(104, Math.max(onSide('left'), onSide('right')) * pitch);

  const agent: Box = {
    x: compact ? 32 : hasLeft ? (width - agentWidth) / 2 : 0,
    y: compact ? 0 : (height - cardHeight) / 2,
    width: agentWidth,
    height: cardHeight,
  };

  const placed = nodes.map((node, index) => {
    const side = sides[index]!;
    const before = sides.slice(0, index).filter((own) => own === side).length;
    const fromMiddle = (before - (onSide(side) - 1) / 2) * pitch;
    return {
      ...node,
      side,
      x: compact ? 32 : side === 'left' ? 0 : width - nodeWidth,
      y: compact ? cardHeight + 22 + index * pitch : height / 2 + fromMiddle - cardHeight / 2,
      width: nodeWidth,
      height: cardHeight,
    };
  });

  const edges = placed.map((node) => ({
    id: node.id,
    ready: node.ready,
    path: edgePath(node, agent, { compact, single: count === 1 }),
  }));
  return { width, height, scale, agent, nodes: placed, edges };
}

function edgePath(node: Box & { side: Side }, agent: Box, { compact, single }: { compact: boolean; single: boolean }) {
  if (compact && single) {
    return `M ${node.x + node.width / 2} ${node.y} L ${agent.x + agent.width / 2} ${agent.y + agent.height}`;
  }
  const fromLeft = !compact && node.side === 'left';
  const fromX = fromLeft ? node.x + node.width : node.x;
  const fromY = node.y + node.height / 2;
  const toX = compact || fromLeft ? agent.x : agent.x + agent.width;
  const toY = agent.y + agent.height / 2;
  if (single) return `M ${fromX} ${fromY} L ${toX} ${toY}`;
  const controlX = compact ? 8 : (fromX + toX) / 2;
  // A level line would vanish between its neighbours.
  const bend = !compact && Math.abs(fromY - toY) < 1 ? 18 : 0;
  return `M ${fromX} ${fromY} C ${controlX} ${fromY + bend} ${controlX} ${toY - bend} ${toX} ${toY}`;
}
