import { randomUUID } from 'node:crypto';
import { codeOf, Failure } from '../../contracts/failure.js';
import type { ConnectionAnswers, StartedTest, TestStatus } from '../../contracts/runtimes/connections.js';
import type { Now, Timers } from '../../contracts/time.js';
import { isNativeRuntime } from '../../domain/runtimes/agents.js';
import {
  belongsTo,
  connectionCheckLifetime,
  connectionCheckLimit,
  createCheckExpiry,
  ownerOf,
  type Owner,
} from './check-expiry.js';
import type { Connection, ConnectionsContext, ConnectionSource, Conversation } from './connection-sources.js';

interface Dependencies {
  capture(): ConnectionsContext;
  openClaw: ConnectionSource;
  native: ConnectionSource;
  /** Something about the agents is new. */
  changed(): Promise<unknown>;
  now: Now;
  timers: Timers;
}

/** From the window. Every member may be anything. */
interface ConnectionRequest {
  runtime?: any;
  action?: unknown;
  connectionId?: unknown;
  candidateId?: unknown;
  name?: unknown;
  enabled?: unknown;
  conversationId?: unknown;
  testId?: unknown;
}

/** A message to a conversation that asks for nothing but an answer. */
interface TestMessage extends Owner {
  runtime: string;
  connectionId: unknown;
  expiresAt: number;
  result: TestStatus;
}

type ConnectionAnswer = ConnectionAnswers[keyof ConnectionAnswers];

const longestName = 100;

const testText = (testId: string) =>
  `Tavirn connection test (${testId.slice(0, 8)}). Reply in this conversation to acknowledge receipt. Do not modify anything.`;

/** What the user does with the connections of an agent. */
export function createAgentConnections({ capture, openClaw, native, changed, now, timers }: Dependencies) {
  const tests = new Map<string, TestMessage>();
  const expiry = createCheckExpiry({ records: tests, now, timers });

  function assertIdle(connectionId: unknown): void {
    const running = (test: TestMessage) =>
      test.connectionId === connectionId && test.result.status === 'pending' && test.expiresAt > now();
    if ([...tests.values()].some(running)) throw new Failure('connection_operation_in_progress');
  }

  function makeRoom(context: ConnectionsContext): void {
    for (const [id, test] of tests) if (!belongsTo(test, context) || test.expiresAt <= now()) tests.delete(id);
    for (const [id, { result }] of tests) {
      if (tests.size >= connectionCheckLimit && result.status !== 'pending') tests.delete(id);
    }
    if (tests.size >= connectionCheckLimit) throw new Failure('connection_operation_in_progress');
  }

  async function startTest(
    context: ConnectionsContext,
    connection: Connection,
    { runtime, connectionId, conversationId }: ConnectionRequest,
  ): Promise<StartedTest> {
    if (!connection.enabled) throw new Failure('agent_access_paused');
    assertIdle(connectionId);
    const target = (await connection.conversations()).find(({ id }) => id === conversationId);
    context.assertCurrent();
    if (!target) throw new Failure('original_session_not_found');
    assertIdle(connectionId);
    connection.assertSame();

    makeRoom(context);
    const testId = randomUUID();
    const expiresAt = now() + connectionCheckLifetime;
    const test: TestMessage = { ...ownerOf(context), runtime, connectionId, expiresAt, result: { status: 'pending' } };
    tests.set(testId, test);
    expiry.schedule();
    void send(context, connection, target, testId, test);
    return { testId, status: 'pending' };
  }

  async function send(
    context: ConnectionsContext,
    connection: Connection,
    target: Conversation,
    testId: string,
    test: TestMessage,
  ): Promise<void> {
    try {
      const { status, error } = await connection.send(target, testId, testText(testId));
      context.assertCurrent();
      if (tests.get(testId) !== test || test.expiresAt <= now()) return;
      if (status === 'ok') {
        await connection.verify();
        await changed();
      }
      test.result = { status, ...(error && { error }) };
    } catch (error) {
      const code = codeOf(error);
      test.result = { status: 'error', error: /^[a-z_]+$/.test(code) ? code : 'runtime_test_unavailable' };
    }
  }

  function testStatus(context: ConnectionsContext, request: ConnectionRequest): TestStatus {
    const test = tests.get(String(request.testId));
    const known =
      test &&
      belongsTo(test, context) &&
      test.expiresAt > now() &&
      test.runtime === request.runtime &&
      test.connectionId === request.connectionId;
    if (!known) throw new Failure('runtime_test_unavailable');
    return test.result;
  }

  async function withConnection(context: ConnectionsContext, connection: Connection, request: ConnectionRequest) {
    const { action, connectionId, enabled } = request;
    switch (action) {
      case 'repair-connection':
        return connection.repair();
      case 'remove-connection':
        assertIdle(connectionId);
        return connection.remove(() => assertIdle(connectionId));
      case 'rename': {
        const name = typeof request.name === 'string' ? request.name.trim() : '';
        if (!name || name.length > longestName) throw new Failure('runtime_connection_name_required');
        return connection.rename(name);
      }
      case 'toggle-connection':
        if (typeof enabled !== 'boolean') break;
        return connection.toggle(enabled);
      case 'conversations':
        return (await connection.conversations()).map(({ id, label }) => ({ id, label }));
      case 'test-message':
        return startTest(context, connection, request);
    }
    throw new Failure('invalid_runtime_action');
  }

  return {
    async execute(request: ConnectionRequest): Promise<ConnectionAnswer> {
      const context = capture();
      const { runtime, action } = request;
      const isOpenClaw = runtime === 'openclaw';
      if (!isOpenClaw && !isNativeRuntime(runtime)) throw new Failure('invalid_runtime_action');
      context.assertCurrent();
      const source = isOpenClaw ? openClaw : native;

      async function answer(): Promise<ConnectionAnswer> {
        if (action === 'list') return source.list(context, runtime);
        if (action === 'scan') return source.scan(context, runtime);
        if (action === 'add') return source.add(context, runtime, request.candidateId);
        if (action === 'test-status') return testStatus(context, request);
        return withConnection(context, source.resolve(context, runtime, request.connectionId), request);
      }
      const result = await answer();
      context.assertCurrent();
      return result;
    },
    /** For another account. */
    clearTests: expiry.clear,
  };
}

export type AgentConnections = ReturnType<typeof createAgentConnections>;
