"""The sessions of one profile. A conversation that is compressed goes on in a new one."""

import json
import secrets
import sqlite3

SCHEMA = """
CREATE TABLE IF NOT EXISTS sessions (
  id TEXT PRIMARY KEY, parent_session_id TEXT, end_reason TEXT, source TEXT, cwd TEXT, profile_name TEXT,
  archived INTEGER NOT NULL DEFAULT 0, model_config TEXT
);
CREATE TABLE IF NOT EXISTS turns (session_id TEXT, turn TEXT);
"""


class Sessions:
    def __init__(self, places):
        self.places = places
        self.database = sqlite3.connect(places.database, isolation_level=None, check_same_thread=False)
        self.database.execute("PRAGMA journal_mode = WAL")
        self.database.executescript(SCHEMA)

    def create(self, source, cwd, parent=None, **config):
        session_id = f"session_{secrets.token_hex(6)}"
        values = (session_id, parent, source, cwd, self.places.profile, json.dumps(config))
        columns = "id, parent_session_id, source, cwd, profile_name, model_config"
        self.database.execute(f"INSERT INTO sessions ({columns}) VALUES (?, ?, ?, ?, ?, ?)", values)
        return session_id

    def find(self, session_id):
        """Its source and its configuration."""
        row = self.database.execute("SELECT source, model_config FROM sessions WHERE id = ?", (session_id,)).fetchone()
        if not row:
            raise LookupError(f"There is no session {session_id}.")
        return row[0], json.loads(row[1])

    def end(self, session_id, reason):
        self.database.execute("UPDATE sessions SET end_reason = ? WHERE id = ?", (reason, session_id))

    def delete(self, session_id):
        self.database.execute("DELETE FROM sessions WHERE id = ?", (session_id,))

    def add_turn(self, session_id, turn):
        self.database.execute("INSERT INTO turns VALUES (?, ?)", (session_id, json.dumps(turn)))

    def turns(self, session_id):
        rows = self.database.execute("SELECT turn FROM turns WHERE session_id = ?", (session_id,))
        return [json.loads(turn) for (turn,) in rows]
